const AUDIO_EXT_MIME: Record<string, string> = {
  wav: 'audio/wav',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  ogg: 'audio/ogg',
  flac: 'audio/flac',
  webm: 'audio/webm',
};

export const UNKNOWN_TYPE = 'application/octet-stream';

/** The media type of a format, which is also the ending of its files; nothing for an unknown one. */
export const mimeFor = (format = ''): string | undefined => AUDIO_EXT_MIME[format.toLowerCase()];
