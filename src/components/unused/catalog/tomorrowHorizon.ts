const DAY = 24 * 60;
/** Minutes of the axis before the start and after the end. */
const MARGIN = 150;
const AXIS_WITHOUT_END = 12 * 60;
const TICK = 3 * 60;

/** Places are parts of the axis, from 0 to 1. */
export interface HorizonGeometry {
  /** Minutes from tomorrow's midnight; the axis may begin before it and end after the next one. */
  axisStartMin: number;
  axisEndMin: number;
  /** The shift; null while its end is not known. */
  block: { x01: number; w01: number } | null;
  startMarker: { x01: number };
  ticks: { x01: number; label: string }[];
}

/** Minutes after midnight. */
export function parseHHMM(value: unknown): number | null {
  const match = typeof value === 'string' ? /^(\d{1,2}):(\d{2})/.exec(value.trim()) : null;
  if (!match) return null;
  const [hours, minutes] = [Number(match[1]), Number(match[2])];
  return hours < 24 && minutes < 60 ? hours * 60 + minutes : null;
}

export function deriveTomorrowHorizonGeometry(startTime: unknown, endTime: unknown): HorizonGeometry | null {
  const start = parseHHMM(startTime);
  if (start === null) return null;
  const sameDayEnd = parseHHMM(endTime);
  const end = sameDayEnd !== null && sameDayEnd <= start ? sameDayEnd + DAY : sameDayEnd;

  const axisStartMin = Math.floor((start - MARGIN) / 60) * 60;
  const axisEndMin = end === null ? axisStartMin + AXIS_WITHOUT_END : Math.ceil((end + MARGIN) / 60) * 60;
  const length = axisEndMin - axisStartMin;
  const place = (minute: number) => (minute - axisStartMin) / length;

  const ticks: HorizonGeometry['ticks'] = [];
  for (let minute = (Math.floor(axisStartMin / TICK) + 1) * TICK; minute < axisEndMin; minute += TICK) {
    const hour = ((minute + DAY) / 60) % 24;
    ticks.push({ x01: place(minute), label: String(hour).padStart(2, '0') });
  }
  return {
    axisStartMin,
    axisEndMin,
    block: end === null ? null : { x01: place(start), w01: (end - start) / length },
    startMarker: { x01: place(start) },
    ticks,
  };
}
