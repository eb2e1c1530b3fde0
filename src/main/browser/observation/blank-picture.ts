const START_OF_SCAN = 0xda;
/** A single colour repeats the same few bytes; a single line of text needs more than a hundred different ones. */
const MOST_BYTES_OF_ONE_COLOUR = 32;

/** Whether a JPEG shows nothing but one colour, told without decoding it. */
export function isBlankPicture(base64: string): boolean {
  const bytes = Buffer.from(base64, 'base64');
  const start = bytes.indexOf(Buffer.from([0xff, START_OF_SCAN]));
  return start !== -1 && new Set(bytes.subarray(start + 14, -4)).size <= MOST_BYTES_OF_ONE_COLOUR;
}
