#!/bin/sh
# Run once, as yourself: gives Brennic AI what it needs to dictate on a Mac, the server and its model (490 MB).
set -eu
command -v brew >/dev/null || { echo 'Install Homebrew first: https://brew.sh' >&2; exit 1; }

command -v whisper-server >/dev/null || brew install whisper-cpp
sh "$(dirname "$0")/../scripts/speech-model.sh" "$HOME/llm/whisper/ggml-small.en.bin"
echo 'Dictate is ready.'
