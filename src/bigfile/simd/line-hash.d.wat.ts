/** The compiled module. */
declare const bytes: Uint8Array<ArrayBuffer>;
export default bytes;
