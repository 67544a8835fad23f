/**
 * Fog over a view that shows pictures: the pages of a PDF file, or a picture itself. The pointer clears circles that stay
 * clear; held right it covers them again; held left, the wheel sizes the circle. A view says which pictures it shows and
 * which of them lies under a point, and inherits the rest.
 */

import type { KoviReader } from '../../bridge/api.ts';
import { type FogBlob, serializeFog } from '../../core/fog/blob.ts';
import { radiusEmOf, regionRadiusRatioOf } from '../../core/fog/radius.ts';
import { regionCount, veiledRegionCount } from '../../core/fog/regions.ts';
import type { OptionSet } from '../../core/view/display-options.ts';
import { diffImpact } from '../../core/view/option-rules.ts';
import type { OptionChange } from '../shell/open-file.ts';
import { bindFogGestures, type Point } from './gestures.ts';
import { createFogProgress } from './progress.ts';
import { createFogStroke, type FogPicture, hidePictureFog, paintPicture } from './region-veil.ts';
import { hideFogRing, showFogRing } from './ring.ts';

export interface FoggedPicturesContext {
  /** The scrolling element of the view. */
  readonly host: HTMLElement;
  readonly path: string;
  readonly store: KoviReader['project'];
  /** The person has chosen another size of the circle. */
  readonly onFogRadius: (value: string) => void;
}

export abstract class FoggedPictures {
  readonly host: HTMLElement;
  #options: OptionSet = { fog: 'off', fogDensity: 'medium', fogRadius: 'medium' };
  readonly #progress;
  readonly #stroke = createFogStroke(
    () => this.#progress.state,
    () => this.#options.fogDensity,
  );
  readonly #gestures;
  readonly #listening = new AbortController();
  /** Null while the pointer is not over the view. */
  #pointer: Point | null = null;

  constructor({ host, path, store, onFogRadius }: FoggedPicturesContext) {
    this.host = host;
    this.#progress = createFogProgress(store);
    this.#progress.open(path);
    this.#gestures = bindFogGestures({
      area: [host],
      fogOn: () => this.#isOn,
      optionEm: () => radiusEmOf(this.#options.fogRadius),
      onCover: (covering, press) => this.#cover(covering, press),
      onPreview: () => this.#showRing(),
      onRadius: (fogRadius) => {
        this.#options = { ...this.#options, fogRadius };
        this.#showRing();
        onFogRadius(fogRadius);
      },
    });
    const { signal } = this.#listening;
    host.addEventListener('pointermove', (event) => this.#move(event), { signal, passive: true });
    host.addEventListener('pointerleave', () => this.#leave(), { signal, passive: true });
    host.addEventListener('pointerdown', (event) => this.#tap(event), { signal, passive: true });
    addEventListener('beforeunload', () => this.#progress.flush(), { signal });
  }

  /** The picture at a point of the window; null beside them. */
  protected abstract pictureAt(point: Point): FogPicture | null;
  protected abstract get pictures(): Iterable<FogPicture>;

  get fogOptions(): OptionSet {
    return this.#options;
  }

  setFogOptions(patch: OptionSet): OptionChange {
    const started = performance.now();
    const before = this.#options;
    this.#options = { ...before, ...patch };
    if (!this.#isOn) {
      this.#gestures.cancel();
      this.#forgetPointer();
    }
    this.refreshFog();
    return { ...diffImpact(before, this.#options), ms: performance.now() - started };
  }

  /** Takes over what is stored for the file. Nothing is saved for it before. */
  async restoreFog(): Promise<void> {
    if (await this.#progress.restore()) this.refreshFog();
  }

  /** Veils everything again, in the store as well. */
  resetFog(): void {
    this.#progress.clear();
    this.refreshFog();
  }

  exportFog(): FogBlob {
    return serializeFog(this.#progress.state);
  }

  importFog(blob: FogBlob): void {
    this.#progress.replace(blob);
    this.refreshFog();
  }

  /** After a change of the paper, too: the veil has its colour. */
  refreshFog(): void {
    this.#stroke.lift();
    for (const picture of this.pictures) this.paintFog(picture);
  }

  get fogRegionCount(): number {
    return regionCount(this.#progress.state);
  }

  get fogVeilCount(): number {
    return veiledRegionCount(this.#progress.state);
  }

  /** To be called when a picture is new on the page, or has another size. */
  protected paintFog(picture: FogPicture): void {
    if (this.#isOn) paintPicture(this.#progress.state, picture, this.#options.fogDensity);
    else hidePictureFog(picture.wrap, picture.canvasClass);
  }

  /** The pictures have moved under the pointer: it draws no line over them. */
  protected liftStroke(): void {
    this.#stroke.lift();
  }

  /** Clears what a pointer would that went along the words in this box of the window. */
  protected clearAlong({ left, right, top, height }: DOMRect): void {
    if (!this.#isOn) return;
    this.#stroke.lift();
    for (const x of [left, right]) this.#stamp({ x, y: top + height / 2 }, false);
    this.#stroke.lift();
  }

  destroy(): void {
    this.#progress.flush();
    this.#listening.abort();
    this.#gestures.dispose();
    this.#forgetPointer();
  }

  get #isOn(): boolean {
    return this.#options.fog === 'on';
  }

  get #radiusRatio(): number {
    return regionRadiusRatioOf(this.#gestures.radiusEm());
  }

  #move(event: PointerEvent): void {
    if (!this.#isOn) return;
    this.#pointer = pointOf(event);
    const mode = this.#gestures.modeOf(event);
    if (mode === 'held') this.#stroke.lift();
    else this.#stamp(this.#pointer, mode === 'cover');
    this.#showRing();
  }

  /** A finger clears where it lands: it comes without moving there. */
  #tap(event: PointerEvent): void {
    if (this.#isOn && event.pointerType === 'touch') this.#stamp(pointOf(event), false);
  }

  #stamp(at: Point, cover: boolean): void {
    const picture = this.pictureAt(at);
    if (!picture) this.#stroke.lift();
    else if (this.#stroke.to(picture, at, this.#radiusRatio, cover)) this.#progress.changed();
  }

  #cover(covering: boolean, press: Point): void {
    document.body.classList.toggle('fog-covering', covering);
    this.#stroke.lift();
    if (covering) this.#stamp(press, true);
    this.#showRing();
  }

  #leave(): void {
    this.#gestures.commitRadius();
    this.#gestures.endCover();
    this.#forgetPointer();
  }

  #forgetPointer(): void {
    this.#stroke.lift();
    this.#pointer = null;
    hideFogRing();
  }

  #showRing(): void {
    const at = this.#isOn ? this.#pointer : null;
    const picture = at && this.pictureAt(at);
    const radius = picture ? this.#radiusRatio * picture.source.getBoundingClientRect().width : 0;
    // Without a radius it hides.
    showFogRing(at?.x ?? 0, at?.y ?? 0, radius, { cover: this.#gestures.covering });
  }
}

const pointOf = ({ clientX, clientY }: MouseEvent): Point => ({ x: clientX, y: clientY });
