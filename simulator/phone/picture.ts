import type * as Canvas from '@napi-rs/canvas';

export const PICTURE_SIZE = { width: 640, height: 480 };

const FONT = 'Picture caption';
/** Steps of this angle never bring a colour back. */
const GOLDEN_ANGLE = 137.5;

/** A JPEG of a wall under construction. Each number has colours of its own, and the caption is written on it. */
export function drawPicture(number: number, caption: string): Buffer {
  // Most processes take no picture, and need not load a whole graphics engine.
  const { createCanvas, GlobalFonts } = require('@napi-rs/canvas') as typeof Canvas;
  if (!GlobalFonts.has(FONT)) {
    GlobalFonts.registerFromPath(require.resolve('@expo-google-fonts/inter/700Bold/Inter_700Bold.ttf'), FONT);
  }
  const { width, height } = PICTURE_SIZE;
  const canvas = createCanvas(width, height);
  const pen = canvas.getContext('2d');
  const hue = Math.round(number * GOLDEN_ANGLE) % 360;

  pen.fillStyle = `hsl(${hue}, 55%, 72%)`;
  pen.fillRect(0, 0, width, height);
  pen.fillStyle = `hsl(${(hue + 180) % 360}, 45%, 38%)`;
  for (let row = 0; row < 3 + (number % 3); row += 1) {
    for (let left = row % 2 === 0 ? 0 : -40; left < width - row * 80; left += 80) {
      pen.fillRect(left + 2, height - (row + 1) * 40, 76, 36);
    }
  }
  pen.fillStyle = '#111';
  pen.textAlign = 'center';
  pen.font = `160px "${FONT}"`;
  pen.fillText(String(number), width / 2, 190);
  pen.font = `32px "${FONT}"`;
  pen.fillText(caption, width / 2, 250, width - 40);
  return canvas.toBuffer('image/jpeg', 70);
}
