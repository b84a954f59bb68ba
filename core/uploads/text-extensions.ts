/** Extensions of files that hold plain text, whatever their bytes look like. */
export const TEXT_EXT = new Set(
  (
    'txt md markdown csv tsv json jsonl xml yaml yml toml ini cfg conf log js mjs cjs ts tsx jsx py ps1 psm1 ' +
    'bat cmd sh cs csproj sln java kt go rs c h cpp hpp rb php sql html htm css scss vue svelte env gitignore ' +
    'dockerfile tf hcl graphql proto swift lua r m pl reg srt vtt jsonc mdx rst adoc gradle vb fs dart ex exs scala clj'
  ).split(' '),
)
