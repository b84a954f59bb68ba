interface Platform {
  /** Where a post is begun. */
  start: string
  /** Which of two accounts is meant. */
  note?: string
}

const INSTAGRAM = 'https://www.instagram.com/'
const ONLYFANS = 'https://onlyfans.com/'

const PLATFORMS = new Map<string, Platform>(
  Object.entries({
    Instagram: {
      start: INSTAGRAM,
      note: 'This is the MAIN (public) Instagram account, not the second one.',
    },
    'Instagram 2nd': {
      start: INSTAGRAM,
      note: "This is the SECOND (personal) Instagram account. Switch to that account before posting; if you can't tell which account is active, stop with BLOCKED: which Instagram account?",
    },
    Facebook: { start: 'https://www.facebook.com/' },
    LinkedIn: { start: 'https://www.linkedin.com/feed/' },
    TikTok: { start: 'https://www.tiktok.com/tiktokstudio/upload' },
    YouTube: { start: 'https://studio.youtube.com/' },
    Snapchat: { start: 'https://my.snapchat.com/' },
    'OnlyFans SFW': { start: ONLYFANS, note: 'This is the free, public page, not the personal one.' },
    OnlyFans: { start: ONLYFANS, note: 'This is the personal page.' },
    X: { start: 'https://x.com/compose/post' },
    Fansly: { start: 'https://fansly.com/' },
    Reddit: { start: 'https://www.reddit.com/submit' },
  }),
)

export const platformOf = (name: string): Platform =>
  PLATFORMS.get(name) ?? { start: 'the platform home page' }
