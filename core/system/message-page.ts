import { escapeHtml } from '../../common/html.ts'

export const HTML = 'text/html; charset=utf-8'

/** A small page with one message, which may come from outside. */
export function messagePage(title: string, message: string): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #16161a; color: #e8e8ec;
    font: 16px/1.5 system-ui, sans-serif }
  main { max-width: 28rem; padding: 2rem; text-align: center }
  h1 { font-size: 1.4rem; margin: 0 0 .5rem }
  p { margin: 0; color: #a9a9b4 }
</style>
<main><h1>${escapeHtml(title)}</h1><p>${escapeHtml(message)}</p></main>
</html>
`
}
