/**
 * A hundred characters in a row that take no room of their own: marks over a letter, joiners, controls. The browser
 * lays each further one out more slowly than the last, ten thousand take a second, and no display line ends among them.
 */
export const CROWD = /[\p{M}\p{Cf}\p{DI}\0-\x08\x0e-\x1f\x7f-\x9f]{100}/u;
