import type { ReactNode } from 'react';
import { TITLE_SCALE, type } from './pageStyles';
import { FontScaleText } from './text';

interface HeadingProps {
  text: ReactNode;
  isCentred?: boolean;
  testID?: string;
}

/** Above a part of a page. */
export function Heading({ text, isCentred, testID }: HeadingProps) {
  return (
    <FontScaleText accessibilityRole="header" style={[type.heading, isCentred && type.centred]} testID={testID}>
      {text}
    </FontScaleText>
  );
}

/** The name of a page that stands in its text. */
export function PageTitle({ text, isCentred, testID }: HeadingProps) {
  return (
    <FontScaleText
      accessibilityRole="header"
      maxFontSizeMultiplier={TITLE_SCALE}
      style={[type.title, isCentred && type.centred]}
      testID={testID}
    >
      {text}
    </FontScaleText>
  );
}
