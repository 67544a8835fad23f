// A text and a picture under fog, bound to the kit as a view binds it. The text is one host, the picture another;
// both keep their progress in one state, as a book does.
import { deserializeFog, type FogBlob, serializeFog } from '../../src/core/fog/blob.ts';
import { motionBounds } from '../../src/core/fog/circle.ts';
import { createFogState, resetFog, unlockedOf, veiledOf } from '../../src/core/fog/progress.ts';
import { radiusEmOf, radiusPxOf, regionRadiusRatioOf } from '../../src/core/fog/radius.ts';
import { fogSegments } from '../../src/core/fog/segments.ts';
import { touchText } from '../../src/core/fog/touch.ts';
import { grainOf } from '../../src/core/fog/units.ts';
import { getTheme, hexToRgb, THEMES } from '../../src/core/paper/theme.ts';
import { bindFogGestures, type FogGestures, type Point } from '../../src/renderer/fog/gestures.ts';
import { motionCharRanges, visibleArea } from '../../src/renderer/fog/hit.ts';
import { createFogPath, leavePointOf } from '../../src/renderer/fog/path.ts';
import { createFogStroke, type FogPicture, paintPicture } from '../../src/renderer/fog/region-veil.ts';
import { hideFogRing, showFogRing } from '../../src/renderer/fog/ring.ts';
import { keepSelection } from '../../src/renderer/fog/selection.ts';
import { appendFogged } from '../../src/renderer/fog/text-veil.ts';
import { passage } from './passage.ts';

const LINES = 60;
const FONT_PX = 17;
/**
 * Text lines use the units 0 to 59, so the picture takes 60, the first free one, in the same
 * state.
 */
const PICTURE_UNIT = LINES;

const textHost = document.querySelector<HTMLElement>('#text')!;
const pictureHost = document.querySelector<HTMLElement>('#picture')!;
const image = pictureHost.querySelector('img')!;
const form = document.querySelector<HTMLFormElement>('#options')!;
const status = document.querySelector('#status')!;

const options = { theme: 'sepia', fog: 'on', fogDensity: 'medium', fogGrain: 'char', fogRadius: 'medium' };
/**
 * `load` puts another object here, so code that outlives a call must read the variable again and
 * not keep its value.
 */
let fog = createFogState();
/** How long each pointer step took, repaint included. */
const stepMs: number[] = [];

// The text.

const bodies = Array.from({ length: LINES }, (_, line) => {
  // The outer element gives the line's position, and the inner one holds the text and is emptied
  // at each repaint.
  const row = textHost.appendChild(document.createElement('div'));
  const body = row.appendChild(document.createElement('div'));
  body.className = 'line-body';
  return { row, body, text: passage(line) };
});

/**
 * Builds the line anew from the stored progress, so earlier text nodes of the line are gone
 * afterwards.
 */
function paintLine(line: number): void {
  const { body, text } = bodies[line]!;
  body.replaceChildren();
  if (options.fog === 'on') {
    appendFogged(body, text, fogSegments(text, unlockedOf(fog, line), veiledOf(fog, line)));
  } else body.textContent = text;
}

/**
 * Takes one piece of the pointer's path, from the path object below: finds the lines near it,
 * updates their progress, and repaints those that changed. Painting waits until all lines are
 * measured, so the measurements share one layout.
 */
function settle(from: Point, to: Point, cover: boolean): void {
  const started = performance.now();
  const r = radiusPxOf(textGestures.radiusEm(), FONT_PX);
  const motion = { x0: from.x, y0: from.y, x1: to.x, y1: to.y, r };
  const bounds = motionBounds(motion)!;
  const area = visibleArea(textHost);
  // Where the content begins in window coordinates, scrolling included. With the host at 100 and
  // scrolled by 300 this is −200, and a row at offset 450 stands at 250.
  const top = textHost.getBoundingClientRect().top - textHost.scrollTop;
  const changed = bodies.flatMap(({ row, body, text }, line) => {
    const y = top + row.offsetTop;
    // Leaves out rows wholly above or below the motion before their characters are measured.
    if (y > bounds.bottom || y + row.offsetHeight < bounds.top) return [];
    // A line is repainted only if `touchText` has changed the revision; passing over cleared text
    // again costs no repaint.
    const { revision } = fog;
    touchText(fog, line, text, motionCharRanges(body, motion, area), grainOf(options.fogGrain), cover);
    return fog.revision === revision ? [] : [line];
  });
  // Painting replaces the nodes that a selection hangs on, so it runs inside the helper that keeps
  // the selection.
  keepSelection(
    changed.map((line) => bodies[line]!.body),
    () => changed.forEach(paintLine),
  );
  stepMs.push(performance.now() - started);
  status.textContent = `已揭示 ${fog.unlockedChars} 字 · ${stepMs.at(-1)!.toFixed(1)} 毫秒`;
}

/**
 * `settle` reads `textGestures`, a constant defined below, so no motion may be settled before that
 * line has run.
 */
const path = createFogPath(settle);
const textGestures = bindFogGestures({
  area: [textHost],
  // Passed as functions, since the form and the wheel change the options later.
  fogOn: () => options.fog === 'on',
  optionEm: () => radiusEmOf(options.fogRadius),
  onCover(covering) {
    showTextRing();
    // A held press may not move at all, so the resting point itself has to be covered.
    if (covering) path.rest(true);
  },
  onPreview: showTextRing,
  onRadius: setRadius,
});

function showTextRing(): void {
  if (!path.at) return;
  const r = radiusPxOf(textGestures.radiusEm(), FONT_PX);
  showFogRing(path.at.x, path.at.y, r, { cover: textGestures.covering });
}

textHost.addEventListener('pointermove', (event) => {
  if (options.fog !== 'on') return;
  // Comes before the ring is drawn, because the ring is placed at `path.at`.
  path.move({ x: event.clientX, y: event.clientY }, textGestures.modeOf(event));
  textHost.style.cursor = 'none';
  showTextRing();
});
textHost.addEventListener('pointerleave', (event) => {
  // The mode is read before the cover ends, so the last piece up to the edge still counts in the
  // mode it was drawn in.
  path.leave(leavePointOf(event, textHost.getBoundingClientRect()), textGestures.modeOf(event));
  textGestures.endCover();
  hideFogRing();
});

// The picture.

const picture: FogPicture = {
  unit: PICTURE_UNIT,
  wrap: pictureHost,
  canvasClass: 'image-fog',
  source: image,
};
/**
 * Reads the state through a function, so strokes after a `load` go to the new progress.
 */
const stroke = createFogStroke(
  () => fog,
  () => options.fogDensity,
);
/**
 * Null while the pointer is not over the picture; no ring is drawn for it then.
 */
let onPicture: Point | null = null;

const pictureGestures: FogGestures = bindFogGestures({
  area: [pictureHost],
  fogOn: () => options.fog === 'on',
  optionEm: () => radiusEmOf(options.fogRadius),
  onCover(covering, press) {
    document.body.classList.toggle('fog-covering', covering);
    // Ends the clearing stroke first, so that covering starts afresh at the press and is not
    // joined to the earlier path.
    stroke.lift();
    if (covering) stroke.to(picture, press, regionRadiusRatioOf(pictureGestures.radiusEm()), true);
    showPictureRing();
  },
  onPreview: showPictureRing,
  onRadius: setRadius,
});

function showPictureRing(): void {
  if (!onPicture) return;
  // The radius is a share of the picture's width: 26/512 of 420 px is about 21.3 px.
  const r = regionRadiusRatioOf(pictureGestures.radiusEm()) * image.clientWidth;
  showFogRing(onPicture.x, onPicture.y, r, { cover: pictureGestures.covering });
}

pictureHost.addEventListener('pointermove', (event) => {
  if (options.fog !== 'on') return;
  onPicture = { x: event.clientX, y: event.clientY };
  const mode = pictureGestures.modeOf(event);
  // In this mode nothing is cleared, and lifting keeps the next piece from being joined across the
  // distance moved meanwhile.
  if (mode === 'held') stroke.lift();
  else stroke.to(picture, onPicture, regionRadiusRatioOf(pictureGestures.radiusEm()), mode === 'cover');
  pictureHost.style.cursor = 'none';
  showPictureRing();
});
pictureHost.addEventListener('pointerleave', () => {
  onPicture = null;
  stroke.lift();
  pictureGestures.commitRadius();
  pictureGestures.endCover();
  hideFogRing();
});

// Both.

function setRadius(value: string): void {
  // Stored before the rings are drawn and the path is settled, as both take the radius from the
  // options. Of the two rings, one without a pointer position draws nothing.
  options.fogRadius = value;
  status.textContent = `揭示范围：${value}`;
  showTextRing();
  showPictureRing();
  path.rest(false);
}

function paint(): void {
  const { bg, fg } = getTheme(options.theme);
  const root = document.documentElement.style;
  root.setProperty('--paper', bg);
  root.setProperty('--ink', fg);
  root.setProperty('--ink-rgb', hexToRgb(fg));
  textHost.dataset.fogDensity = options.fogDensity;
  // Repaints the whole text, unlike `settle`, because theme, density or the entire progress may
  // have changed.
  for (const line of bodies.keys()) paintLine(line);
  paintPicture(fog, picture, options.fogDensity);
}

const themes = form.elements.namedItem('theme') as HTMLSelectElement;
// The last argument selects the current theme, so the form agrees with the options from the start.
themes.append(...THEMES.map(({ id, name }) => new Option(name, id, false, id === options.theme)));
form.addEventListener('change', () => {
  // Field names in the form must equal the option keys. Assigning in place keeps the object that
  // `fogPage` hands out.
  Object.assign(options, Object.fromEntries(new FormData(form)));
  paint();
});
// The picture may arrive after the first paint below, so its load paints once more.
image.addEventListener('load', paint);
paint();

/** What a test reaches from outside. */
const fogPage = {
  options,
  stepMs,
  paint,
  lines: bodies.map(({ body, text }) => ({ body, text })),
  save: (): FogBlob => serializeFog(fog),
  load(blob: FogBlob) {
    // Replaces the state, then lifts the stroke, so that the next motion does not go on from one
    // made under the old progress.
    fog = deserializeFog(blob);
    stroke.lift();
    paint();
  },
  reset() {
    // Empties the same state object in place, where `load` puts in a new one.
    resetFog(fog);
    stroke.lift();
    paint();
  },
};
/**
 * Taken from the value itself, so the tests' view of the page follows each change here.
 */
export type FogPage = typeof fogPage;
// Names in a module are not visible from outside, so the tests reach this object through the
// window.
Object.assign(window, { fogPage });
