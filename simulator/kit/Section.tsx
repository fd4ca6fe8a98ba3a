/*
 * Holds the frame and the text styles that the kit's sections share. Section sets a heading above
 * its children, and Line prints one sentence in the normal or the muted colour.
 */
import type { ReactNode } from 'react';
import { FontScaleText } from '@/components/text';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';

/**
 * The zero minimum lets the column shrink below the width of its content; a plain 1fr would let a
 * wide piece stretch it.
 */
export function Section({ id, title, children }: { id: string; title: string; children: ReactNode }) {
  return (
    <section
      id={id}
      style={{ display: 'grid', gap: 14, padding: '32px 20px 0', gridTemplateColumns: 'minmax(0, 1fr)' }}
    >
      <FontScaleText accessibilityRole="header" style={{ ...text, fontFamily: FONTS.semibold, fontSize: 18 }}>
        {title}
      </FontScaleText>
      {children}
    </section>
  );
}

export const text = { color: INK_SURFACES.text, fontFamily: FONTS.regular, fontSize: 16, lineHeight: 24 };
const muted = { ...text, color: INK_SURFACES.textMuted };

export function Line({ says, quiet = false }: { says: string; quiet?: boolean }) {
  return <FontScaleText style={quiet ? muted : text}>{says}</FontScaleText>;
}

export const row = { display: 'flex', flexWrap: 'wrap', gap: 10, alignItems: 'center' } as const;
