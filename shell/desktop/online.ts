import { networkInterfaces } from 'node:os'

const LINK_LOCAL = /^(169\.254\.|fe80:)/i

/** Whether this PC has an address in some network. */
export const isOnline = () =>
  Object.values(networkInterfaces())
    .flat()
    .some((one) => one && !one.internal && !LINK_LOCAL.test(one.address))
