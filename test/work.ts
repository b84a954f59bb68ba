/** Milliseconds that this thread has worked. A busy machine adds nothing to them, as it does to the clock's. */
export function worked(): number {
  const { user, system } = process.threadCpuUsage()
  return (user + system) / 1000
}

/** Watches the event loop. The returned function ends that, and tells how much work held it up the longest. */
export function watchEventLoop(): () => number {
  let longest = 0
  let last = worked()
  const look = () => {
    const now = worked()
    longest = Math.max(longest, now - last)
    last = now
  }
  const watch = setInterval(look, 5)
  return () => {
    clearInterval(watch)
    look()
    return longest
  }
}
