/**
 * Shows texts as a phone with a larger font does: their size grows, everything else stays.
 * A browser can only enlarge the whole page, so the rules are changed on their way into the style sheet.
 */
export function enlargeTexts(factor: number): void {
  const insertRule = CSSStyleSheet.prototype.insertRule;
  CSSStyleSheet.prototype.insertRule = function (rule, index) {
    const enlarged = rule.replace(
      /(font-size|line-height):\s*([\d.]+)px/g,
      (_rule, property: string, size: string) => `${property}:${Number(size) * factor}px`,
    );
    return insertRule.call(this, enlarged, index);
  };
}
