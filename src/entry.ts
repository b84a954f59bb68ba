// First, so that a component's own styles come after the tokens and widgets they stand on.
import './styles/index.css'
import './components/frame/screens.css'

/** Milliseconds, until the next try on a connection that broke. */
const AGAIN = 2000

// The window is shown once its page has loaded. The page has its start screen without a script, and one that
// ran earlier would only keep it hidden for longer.
addEventListener('load', start)

function start(): void {
  import('./main.tsx').catch((error) => {
    console.error('The program did not arrive:', error)
    setTimeout(start, AGAIN)
  })
}
