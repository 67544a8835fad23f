/** Hard limits of the platform that several features rest on, each declared once. */

/**
 * The longest string the script engine can build, in UTF-16 code units. It is a limit of the engine, not of
 * memory: more memory raises nothing. Whatever would read a whole file into one string is gated by it.
 */
export const V8_MAX_STRING_CHARS = 0x1fffffe8;
