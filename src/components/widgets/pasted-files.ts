/** The files of a paste, if they are what was copied: office programs add a picture of every text and table. */
export function pastedFiles({ files, types }: DataTransfer): File[] {
  const isText = types.includes('text/plain') && types.includes('text/html')
  return isText ? [] : [...files]
}
