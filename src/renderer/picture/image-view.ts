/** One open picture in the window: whole at first, scrolled once it is enlarged beyond the view, with fog over it. */

import { element } from '../dom/element.ts';
import { FoggedPictures, type FoggedPicturesContext } from '../fog/fogged-pictures.ts';
import type { Point } from '../fog/gestures.ts';
import type { FogPicture } from '../fog/region-veil.ts';

export interface ImageViewContext extends FoggedPicturesContext {
  /** It shows at another size. */
  readonly onChange: () => void;
}

/** How a window shows a picture: read anew, the picture goes on with it. */
export interface ImageLook {
  readonly zoom: number;
  readonly middle: Middle;
}

/** What is in the middle of the view, in shares of all there is to scroll. */
interface Middle {
  readonly across: number;
  readonly down: number;
}

const IMAGE_UNIT = 0;
const MARGIN_PX = 32;
const SMALLEST_ROOM_PX = 160;
const ZOOM_STEP = 1.25;
const ZOOM_MIN = 0.25;
const ZOOM_MAX = 4;

export class ImageView extends FoggedPictures {
  readonly #picture: FogPicture;
  readonly #image: HTMLImageElement;
  readonly #onChange: () => void;
  #zoom = 1;

  /** `image` is decoded. `before`: how the window has shown the same file until now. */
  constructor(context: ImageViewContext, image: HTMLImageElement, before: ImageLook | null) {
    super(context);
    this.#onChange = context.onChange;
    this.#image = image;
    image.className = 'image-page';
    image.draggable = false;
    const wrap = element('div', { className: 'image-wrap' }, image);
    this.#picture = { unit: IMAGE_UNIT, wrap, canvasClass: 'image-fog', source: image };
    this.host.append(wrap);
    if (before) this.#zoom = before.zoom;
    this.relayout(before?.middle);
  }

  get look(): ImageLook {
    return { zoom: this.#zoom, middle: this.#middle };
  }

  /** 1 shows the whole picture, and none larger than it is. */
  get zoom(): number {
    return this.#zoom;
  }

  /** Than the view. */
  get isLarger(): boolean {
    const { scrollWidth, scrollHeight, clientWidth, clientHeight } = this.host;
    return scrollWidth > clientWidth || scrollHeight > clientHeight;
  }

  setZoom(factor: number): void {
    // A long picture can be enlarged until it is as large as it is.
    const most = Math.max(ZOOM_MAX, 1 / this.#fit);
    const zoom = Math.min(most, Math.max(ZOOM_MIN, Math.round(factor * 100) / 100));
    if (zoom === this.#zoom) return;
    this.#zoom = zoom;
    this.relayout();
    this.#onChange();
  }

  zoomIn = (): void => this.setZoom(this.#zoom * ZOOM_STEP);
  zoomOut = (): void => this.setZoom(this.#zoom / ZOOM_STEP);
  resetZoom = (): void => this.setZoom(1);

  /** For the room there is now. What is in the middle of the view stays there. */
  relayout({ across, down }: Middle = this.#middle): void {
    const { host } = this;
    const { wrap, source } = this.#picture;
    const scale = this.#fit * this.#zoom;
    for (const { style } of [wrap, source]) {
      style.width = `${Math.max(1, Math.round(this.#image.naturalWidth * scale))}px`;
      style.height = `${Math.max(1, Math.round(this.#image.naturalHeight * scale))}px`;
    }
    host.scrollLeft = across * host.scrollWidth - host.clientWidth / 2;
    host.scrollTop = down * host.scrollHeight - host.clientHeight / 2;
    host.classList.toggle('movable', this.isLarger);
    this.paintFog(this.#picture);
  }

  override destroy(): void {
    super.destroy();
    this.#picture.wrap.remove();
    URL.revokeObjectURL(this.#image.src);
  }

  protected override pictureAt({ x, y }: Point): FogPicture | null {
    const box = this.#image.getBoundingClientRect();
    const isInside = x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
    return isInside ? this.#picture : null;
  }

  protected override get pictures(): readonly FogPicture[] {
    return [this.#picture];
  }

  get #middle(): Middle {
    const { scrollLeft, scrollTop, clientWidth, clientHeight, scrollWidth, scrollHeight } = this.host;
    return {
      across: (scrollLeft + clientWidth / 2) / scrollWidth,
      down: (scrollTop + clientHeight / 2) / scrollHeight,
    };
  }

  /** Scroll bars don't count: they would come and go with the size that depends on them. */
  get #fit(): number {
    const { naturalWidth, naturalHeight } = this.#image;
    const room = (px: number) => Math.max(SMALLEST_ROOM_PX, px - MARGIN_PX);
    return Math.min(
      room(this.host.offsetWidth) / naturalWidth,
      room(this.host.offsetHeight) / naturalHeight,
      1,
    );
  }
}
