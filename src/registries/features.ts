/** All others of this folder, by the alphabet. In a file of its own, since a glob goes before the imports beside it. */
import.meta.glob(['./*.ts', '!./all.ts'], { eager: true })
