/** How the pictures begin that every model which sees can read; dots stand for any byte. */
const BEGINNINGS: Record<string, string> = {
  'image/png': '\x89PNG\r\n\x1a\n',
  'image/jpeg': '\xff\xd8\xff',
  'image/gif': 'GIF8',
  'image/webp': 'RIFF....WEBP',
};

/** The type of a picture by its content, whatever the file is called. */
export function pictureType(bytes: Uint8Array): string | undefined {
  const begins = (signs: string) =>
    [...signs].every((sign, index) => sign === '.' || sign.charCodeAt(0) === bytes[index]);
  return Object.keys(BEGINNINGS).find((type) => begins(BEGINNINGS[type] ?? ''));
}
