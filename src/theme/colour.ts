/** A colour of "#" and six digits, made translucent. */
export function withOpacity(color: string, opacity: number): string {
  const channels = Number.parseInt(color.slice(1), 16);
  const red = (channels >> 16) & 255;
  const green = (channels >> 8) & 255;
  const blue = channels & 255;
  return `rgba(${red},${green},${blue},${Math.min(1, Math.max(0, opacity))})`;
}

/** The same colour without any opacity: where a gradient of it ends, so that it never fades through grey. */
export function toTransparent(color: string): string {
  if (/^#.{6}$/.test(color)) return `${color}00`;
  const channels = /rgba?\(([^)]*)\)/.exec(color)?.[1]?.split(',');
  if (!channels || channels.length < 3) return 'transparent';
  const [red, green, blue] = channels.map((channel) => channel.trim());
  return `rgba(${red},${green},${blue},0)`;
}
