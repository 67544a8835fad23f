/**
 * What is loaded when a person first searches, opens an extract or touches an encoding. It is one part: what several parts
 * share with the page's own script becomes further files that every start has to wait for.
 */

export { createEncodingActions } from './encoding-popover.ts';
export { showExtract } from './extract-view.ts';
export { createSearchPanel } from './tab.ts';
