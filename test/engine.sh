#!/bin/sh
# Stands in for the browser where only the page matters: its engine, which shows the address that "--app" names.
for argument; do
  shift
  set -- "$@" "${argument#--app=}"
done
exec chromium-headless-shell --font-render-hinting=none "$@"
