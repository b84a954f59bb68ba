const MAX_SLUG = 48

/** Names the downloads and the repository of a site. */
export function slugify(name: string): string {
  const words = name.toLowerCase().match(/[a-z0-9]+/g)
  return words?.join('-').slice(0, MAX_SLUG) ?? 'site'
}
