/** Files that the program has fetched for one upload, such as the photo of a post: for these nobody is asked again. */
export const lentFiles: Set<string> = new Set()
