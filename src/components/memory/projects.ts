import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/store.ts'

type Projects = { id: string; name: string }[]

const NONE: Projects = []

/** What a memory can belong to; none while the store knows no projects. */
export const useProjects = (): Projects =>
  useAppStore((state: AppState & { projects?: Projects }) => state.projects ?? NONE)
