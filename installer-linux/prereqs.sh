#!/bin/sh
# Run once, as root: gives Brennic AI what it needs to work other programs on a Linux desktop, and to dictate.
set -eu
[ "$(id -u)" = 0 ] || { echo "Run this as root: sudo $0" >&2; exit 1; }

# The last is for the web engine, whose own file dialog takes no double click.
PACKAGES='python3 python3-gi gir1.2-atspi-2.0 at-spi2-core libglib2.0-bin xdotool wmctrl x11-utils curl ca-certificates xdg-desktop-portal-gtk'
EXTENSION=/usr/share/gnome-shell/extensions/windows@brennic-ai.voravo.com

if command -v apt-get >/dev/null; then
  # shellcheck disable=SC2086
  apt-get install -y --no-install-recommends $PACKAGES
else
  echo "Install what your system has for these Debian packages: $PACKAGES"
fi

# Dictation: the speech-to-text server, where the system offers it, and its English model (490 MB).
MODEL=/usr/local/share/brennic-ai/whisper/ggml-small.en.bin
if ! command -v whisper-server >/dev/null && ! { command -v apt-get >/dev/null && apt-get install -y whisper.cpp; }; then
  echo 'To dictate, build whisper-server (https://github.com/ggml-org/whisper.cpp) in ~/llm/whisper.' >&2
fi
sh "$(dirname "$0")/../scripts/speech-model.sh" "$MODEL" || echo 'To dictate, run this again.' >&2

echo 'Letting whoever sits at this screen make virtual keyboards and pointers.'
mkdir -p /etc/udev/rules.d /etc/modules-load.d
echo 'KERNEL=="uinput", SUBSYSTEM=="misc", TAG+="uaccess", OPTIONS+="static_node=uinput"' >/etc/udev/rules.d/70-brennic-ai.rules
echo uinput >/etc/modules-load.d/brennic-ai.conf
if ! { modprobe uinput && udevadm control --reload && udevadm trigger --name-match=uinput; }; then
  echo 'That takes effect at the next start of this PC.'
fi

if command -v gnome-shell >/dev/null; then
  install -D -m 644 -t "$EXTENSION" "$(dirname "$0")"/gnome-extension/*
fi

echo "Now sign out and in again, and run $(dirname "$0")/install-brennic-ai.sh as yourself."
