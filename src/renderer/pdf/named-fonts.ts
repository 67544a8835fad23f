/**
 * The fonts that stand in where a PDF file only names its own. The file says where each letter stands, so only fonts
 * whose letters are as wide will do. Where the system has none of them, the page brings its own.
 */

/** What the renderer tries in the place of a font: those of the system by their names, then a file beside the page. */
export interface Substitute {
  local?: readonly string[];
  path?: string;
}

const AS_WIDE: Readonly<Record<string, readonly string[]>> = {
  'Times-Roman': ['Times New Roman', 'Times', 'Liberation Serif', 'Tinos', 'Nimbus Roman'],
  Helvetica: ['Helvetica', 'Arial', 'Liberation Sans', 'Arimo', 'Nimbus Sans'],
  Courier: ['Courier New', 'Courier', 'Liberation Mono', 'Cousine', 'Nimbus Mono PS'],
};

/** The renderer has such files for Helvetica. */
const BROUGHT: Readonly<Record<string, string>> = {
  'Times-Roman': 'Tinos_400Regular.ttf',
  'Times-Bold': 'Tinos_700Bold.ttf',
  'Times-Italic': 'Tinos_400Regular_Italic.ttf',
  'Times-BoldItalic': 'Tinos_700Bold_Italic.ttf',
  Courier: 'Cousine_400Regular.ttf',
  'Courier-Bold': 'Cousine_700Bold.ttf',
  'Courier-Oblique': 'Cousine_400Regular_Italic.ttf',
  'Courier-BoldOblique': 'Cousine_700Bold_Italic.ttf',
};

/** `substitutes` are the renderer's own, by the names of the standard fonts. */
export function keepWidths(substitutes: ReadonlyMap<string, Substitute>): void {
  for (const [name, local] of Object.entries(AS_WIDE)) substitutes.get(name)!.local = local;
  for (const [name, path] of Object.entries(BROUGHT)) substitutes.get(name)!.path = path;
}
