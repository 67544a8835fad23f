/** File names as the windows show and propose them. Paths may come with the separators of either system. */

export function fileNameOf(path: string): string {
  return path.split(/[/\\]/).at(-1)!;
}

/** The name proposed for a new file made from another: "app.log" and "extract" give "app-extract.log". */
export function suggestName(source: string, tag: string): string {
  const name = fileNameOf(source);
  const dot = name.lastIndexOf('.');
  return dot > 0 ? `${name.slice(0, dot)}-${tag}${name.slice(dot)}` : `${name}-${tag}.txt`;
}
