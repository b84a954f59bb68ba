import { readFile } from 'node:fs/promises'
import { wordText } from '../office-text.ts'

/** The text of a Word document on disk. */
export default async (path: string): Promise<string> => wordText(await readFile(path))
