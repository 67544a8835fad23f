#!/bin/sh
# Stands in for the browser where only the page matters: its engine, which shows the address that "--app" names. Its windows
# share one process, so that the next one opens in half the time.
for argument; do
  shift
  set -- "$@" "${argument#--app=}"
done
exec chromium-headless-shell --font-render-hinting=none --process-per-site "$@"
