/**
 * A grey scan may come with a colour profile for coloured pictures. The renderer's converter would end on it; without a
 * profile, the renderer takes the colours as they are.
 */

/** How many colours each kind of profile is for, by its name in the profile. */
const COLOURS: Readonly<Record<string, number>> = { GRAY: 1, 'RGB ': 3, CMYK: 4 };

export function refuseOtherColours(profile: Uint8Array, colours: number): void {
  const kind = String.fromCharCode(...profile.subarray(16, 20));
  if ((COLOURS[kind] ?? colours) !== colours) throw new Error('The colour profile is for other pictures');
}
