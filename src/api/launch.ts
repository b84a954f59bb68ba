/**
 * How this page was opened. The address carries the launch token only while the page loads; a reload finds
 * it in the session storage.
 */
const TOKEN = 'brennic-token'

/** The query of the page's address as it was when the page loaded. */
export const launchQuery = new URLSearchParams(location.search)

/** The local server's token of this launch; none in web mode, where the front end vouches for requests. */
export const launchToken = takeToken()

function takeToken(): string | undefined {
  const given = launchQuery.get('t')
  if (given) history.replaceState(history.state, '', location.pathname)
  try {
    if (given) sessionStorage.setItem(TOKEN, given)
    return given || sessionStorage.getItem(TOKEN) || undefined
  } catch {
    return given || undefined
  }
}

/** An address of this page's own pictures, downloads and players, which cannot send headers. */
export function withToken(url: string): string {
  if (!launchToken) return url
  return `${url}${url.includes('?') ? '&' : '?'}t=${encodeURIComponent(launchToken)}`
}

/** The address of a stored file; `name` is the one under which a download is saved. */
export const fileUrl = (id: string, name?: string) =>
  withToken(`/api/files/${id}${name ? `?name=${encodeURIComponent(name)}` : ''}`)
