#!/bin/sh
# For the installers: fetches the English model of the speech-to-text server to the given path, unless it is there.
set -eu
MODEL=$1
SOURCE=https://huggingface.co/ggerganov/whisper.cpp/resolve/main/ggml-small.en.bin
SHA1=db8a495a91d927739e50b3fc1cc4c6b8f6c2d022

[ ! -f "$MODEL" ] || exit 0
# Every user of this PC reads it.
umask 022
mkdir -p "$(dirname "$MODEL")"
trap 'rm -f "$MODEL.part"' EXIT
curl --fail --location --output "$MODEL.part" "$SOURCE"
CHECKSUM=$(command -v sha1sum || command -v shasum)
if [ "$("$CHECKSUM" "$MODEL.part" | cut -d ' ' -f 1)" != "$SHA1" ]; then
  echo "What came from $SOURCE is not the model." >&2
  exit 1
fi
mv "$MODEL.part" "$MODEL"
