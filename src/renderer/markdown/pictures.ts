/**
 * The pictures of a rendered document. Those beside the document load by themselves, through the application's own
 * origin; those on the web load on a click, without telling where it came from; all others stay named places.
 */

import { isRemoteAddress, localPictureAddress, localPictureFile } from '../../parsers/markdown/pictures.ts';
import { element } from '../dom/element.ts';

export function setupPictures(article: HTMLElement, documentPath: string): void {
  for (const button of article.querySelectorAll<HTMLButtonElement>('button.md-image')) {
    const { mdSrc: source = '', mdAlt: alt } = button.dataset;
    if (isRemoteAddress(source)) {
      button.textContent = `加载远程图片：${alt || source}`;
      button.title = '点击后向图片服务器发起请求';
    } else if (localPictureFile(documentPath, source)) {
      loadPicture(button, localPictureAddress(documentPath, source));
    } else {
      button.disabled = true;
      button.title = '仅支持文档同目录或子目录图片，以及手动加载的 HTTP/HTTPS 图片';
    }
  }
}

/** Puts the picture in the place of its button, and the button back should it fail. */
export function loadPicture(button: HTMLButtonElement, address: string): void {
  const alt = button.dataset.mdAlt || '图片';
  const picture = element('img', { alt, loading: 'eager', referrerPolicy: 'no-referrer' });
  const fail = () => {
    button.textContent = `图片加载失败：${picture.alt}`;
    button.disabled = true;
    picture.replaceWith(button);
  };
  picture.addEventListener('error', fail, { once: true });
  picture.src = address;
  button.replaceWith(picture);
}
