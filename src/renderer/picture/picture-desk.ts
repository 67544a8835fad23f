/** Opens pictures, and keeps the rest of the page up to date with the one that shows: its size, and its place in the folder. */

import type { BinaryOpen, FileBytes } from '../../bridge/families/files.ts';
import { DOMAIN } from '../../core/text/domains.ts';
import { element, elementById } from '../dom/element.ts';
import { stemOf } from '../shell/file-name.ts';
import type { FilePage } from '../shell/file-page.ts';
import { ctrl } from '../shell/keys/press.ts';
import { zoomKeys } from '../shell/keys/zoom.ts';
import type { Enter, Entry, Picture } from '../shell/open-file.ts';
import { moveKey, type PageTurns, pageKeys, turnByWheel } from '../shell/page-turns.ts';
import { fogContext, waitForPicture, zoomOf } from '../shell/pictured-file.ts';
import { readBytes } from '../shell/sent-bytes.ts';
import { moveByDragging } from './drag.ts';
import { createFolderPictures } from './folder-pictures.ts';
import { type ImageLook, ImageView } from './image-view.ts';

export interface PictureDesk {
  /** Fails with a sentence for the person. */
  prepare(answer: BinaryOpen): Promise<Enter>;
}

export function createPictureDesk(page: FilePage): PictureDesk {
  const { state, koviReader } = page;
  const host = elementById('image-view');
  const folder = createFolderPictures(page, page.positions.notifyPositionChanged);
  /** The open picture's. */
  let view: ImageView | null = null;
  /** How the last one looked when it left the screen. */
  let left: ImageLook | null = null;
  host.tabIndex = 0;

  const turns: PageTurns = {
    next: () => folder.goTo(folder.now.index + 2),
    prev: () => folder.goTo(folder.now.index),
    first: () => folder.goTo(1),
    last: () => folder.goTo(folder.now.files.length),
    get isSettled() {
      return folder.isSettled;
    },
  };
  /** An enlarged picture is moved, and stays when its edge is met. */
  const moving = moveKey(host, () => (view?.isLarger ? Number.POSITIVE_INFINITY : 0));
  const keys = [
    ...zoomKeys(() => state.file?.zoom),
    // The browser would select what stands around the picture.
    { meant: ctrl('a', 'A'), act: () => {} },
    moving,
    ...pageKeys(turns),
  ];

  new ResizeObserver(() => view?.relayout()).observe(host, { box: 'border-box' });
  page.onChange(['themeId'], () => view?.refreshFog());

  const describe = ({ zoom }: ImageView) =>
    page.describeFile(zoom === 1 ? '图片' : `图片 ${Math.round(zoom * 100)}%`);

  function showChange(): void {
    if (!view) return;
    describe(view);
    page.positions.notifyPositionChanged();
  }

  function enter(image: HTMLImageElement, { name, path }: BinaryOpen, entry: Entry): Picture {
    const { closed, options, isSame } = entry;
    const context = { ...fogContext(page), host, path, onChange: showChange };
    const shown = new ImageView(context, image, isSame ? left : null);
    view = shown;
    // An enlarged picture is scrolled.
    turnByWheel(host, turns, () => shown.zoom <= 1, closed);
    moveByDragging(host, () => shown.isLarger && shown.fogOptions.fog !== 'on', closed);
    shown.setFogOptions(options);
    describe(shown);
    folder.enter(path, closed);
    if (koviReader.testMode) {
      Object.assign(window, { __imageView: shown, __imageNeighbors: () => structuredClone(folder.now) });
    }
    return {
      kind: 'image',
      path,
      name,
      title: stemOf(name),
      domain: DOMAIN.IMAGE,
      closed,
      place: () => null,
      resume: () => shown.restoreFog(),
      get options() {
        return shown.fogOptions;
      },
      setOptions: (patch) => shown.setFogOptions(patch),
      resetFog: () => shown.resetFog(),
      keys,
      facts: () => ({ page: folder.now.index + 1, pages: folder.now.files.length }),
      goToPage: folder.goTo,
      zoom: zoomOf(shown),
      close() {
        left = shown.look;
        page.describeFile('');
        shown.destroy();
        view = null;
      },
    };
  }

  return {
    async prepare(answer) {
      const image = await readBytes(page, answer.path, (bytes) => decode(bytes, stemOf(answer.name)));
      return (entry) => {
        // The person can step on to the next one.
        if (!image) void page.dialogs.showAlert(`无法打开《${answer.name}》：图片解码失败`);
        return enter(image ?? element('img'), answer, entry);
      };
    },
  };
}

/** Null for what is no picture. What it is its bytes say, whatever its name. */
async function decode(bytes: FileBytes, alt: string): Promise<HTMLImageElement | null> {
  const untyped = bytes instanceof Blob ? bytes.slice(0, bytes.size) : new Blob([await bytes.arrayBuffer()]);
  const image = element('img', { alt, src: URL.createObjectURL(untyped) });
  const isPicture = await new Promise<boolean>((resolve) => {
    image.onload = () => resolve(true);
    image.onerror = () => resolve(false);
  });
  if (isPicture) await waitForPicture(image.decode());
  else URL.revokeObjectURL(image.src);
  return isPicture ? image : null;
}
