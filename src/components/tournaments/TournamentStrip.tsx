import { WAITING_FOR_VOTE } from '../../../common/studies.ts'
import { useAppStore } from '../../store/store.ts'
import { listedRuns, RunStrip } from '../agents/RunStrip.tsx'
import { TournamentWinnerVote } from './TournamentWinnerVote.tsx'

export function TournamentStrip() {
  const tournaments = useAppStore((state) => state.tournaments)
  return (
    <RunStrip
      kind="Tournament"
      list={listedRuns(Object.values(tournaments))}
      stopTool="tournament_stop"
      family="tournaments"
      ask={({ id, stage, vote }, now) =>
        stage === WAITING_FOR_VOTE && vote && <TournamentWinnerVote id={id} vote={vote} now={now} />
      }
    />
  )
}
