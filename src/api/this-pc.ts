/** Whether the program answers on this PC. Web mode is reached at an address of its own. */
export const isThisPc = /^(127\.0\.0\.1|localhost)$/.test(globalThis.location?.hostname)
