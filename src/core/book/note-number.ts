/** The number with which a note of a Word document begins. Another note before it gives it another one. */
const NOTE_NUMBER = /^\[(?:\d+|[ivxlcdm]+)\] /;

export const withoutNoteNumber = (text: string): string => text.replace(NOTE_NUMBER, '');
