/** Opens a sign-in page whose address is still to be asked for; a tab opened later would be blocked. */
export async function openAfter<Address extends string | null | undefined>(
  getUrl: () => Promise<Address>,
): Promise<Address> {
  const tab = window.open('', '_blank')
  if (tab) tab.opener = null
  try {
    const url = await getUrl()
    if (url && tab) tab.location.href = url
    else tab?.close()
    return url
  } catch (error) {
    tab?.close()
    throw error
  }
}
