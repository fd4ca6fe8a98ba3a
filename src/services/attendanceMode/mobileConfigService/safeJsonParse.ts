import { crashReporting } from '#platform/crashReporting';
import { REDACTED } from '@/config/redaction';
import { errorText } from '@/utils/errorText';

const PREVIEW_LENGTH = 100;

/** A name that speaks of a secret, and its value: quoted, a list or record (then all that follows), or a bare word. */
const SECRET_FIELD =
  /((?:password|token|secret|credential)[^"':=,{}\s\\]*\\*["']?\s*[:=]\s*)(\\*"(?:\\.|[^"\\])*(?:"|$)|[[{].*|[^,}\]&\s]+)/gis;

const hideSecrets = (text: string) =>
  text.replace(SECRET_FIELD, (_, name: string, value: string) => {
    const quote = /^\\*"/.exec(value)?.[0] ?? '';
    return `${name}${quote}${REDACTED}${quote}`;
  });

/** Some engines quote the parsed text in their message. */
const withoutExcerpt = (message: string) => message.replace(/, (?:\.\.\.)?".*(?= is not valid JSON)/s, '');

/** The parsed value, or the fallback for no text and for damaged text, which leaves a trace for the crash reports. */
export function safeJsonParse<T>(text: string | null | undefined, fallback: T, context?: string): T {
  if (!text) return fallback;
  try {
    return JSON.parse(text) as T;
  } catch (error) {
    crashReporting.addBreadcrumb({
      category: 'json.parse',
      message: context || 'JSON parse failed',
      level: 'warning',
      data: {
        context,
        inputLength: text.length,
        // Cut last: a secret cut in half would no longer be recognised.
        inputPreview: hideSecrets(text).slice(0, PREVIEW_LENGTH),
        error: withoutExcerpt(errorText(error)),
      },
    });
    return fallback;
  }
}
