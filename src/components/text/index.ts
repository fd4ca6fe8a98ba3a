export { CopyText } from './CopyText';
export { FontScaleText, type FontScaleTextProps } from './FontScaleText';
export { useAndroidTextInputFontScale } from './useAndroidTextInputFontScale';
