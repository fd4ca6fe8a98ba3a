import { useMobileCopy } from '@/i18n';
import { FontScaleText, type FontScaleTextProps } from './FontScaleText';

/** Shows its text in the worker's language. Anything but a single text stays as it is. */
export function CopyText({ children, ...props }: FontScaleTextProps) {
  const { copy } = useMobileCopy();
  const text = typeof children === 'string' ? children.trim().replace(/\s+/g, ' ') : '';
  return <FontScaleText {...props}>{text ? copy(text) : children}</FontScaleText>;
}
