/**
 * Works out the MIME type of a voice or photo file from a reported type or the ending of its name,
 * with a default for each.
 */
const VOICE_BY_ENDING = { '.webm': 'audio/webm', '.ogg': 'audio/ogg', '.3gp': 'audio/3gpp' };
const PHOTO_BY_ENDING = { '.png': 'image/png', '.webp': 'image/webp', '.heic': 'image/heic', '.heif': 'image/heic' };
const PHOTO_TYPES = ['image/jpeg', 'image/png', 'image/webp', 'image/heic', 'image/heif'];

const byEnding = (types: Record<string, string>, uri: string) =>
  Object.entries(types).find(([ending]) => uri.toLowerCase().endsWith(ending))?.[1];

export const voiceMimeType = (uri: string) => byEnding(VOICE_BY_ENDING, uri) ?? 'audio/mp4';

/**
 * A reported " IMAGE/PNG " becomes image/png. One that is not listed, such as image/gif, is
 * ignored and the ending decides.
 */
export function photoMimeType(uri: string, reported?: string | null): string {
  const type = reported?.trim().toLowerCase() ?? '';
  return PHOTO_TYPES.includes(type) ? type : (byEnding(PHOTO_BY_ENDING, uri) ?? 'image/jpeg');
}
