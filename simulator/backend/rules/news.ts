/** The phone may have been off for as long, or its worker away: until then it still hears of what is over. */
const TOLD_MS = 60 * 86_400_000;

/** Whether what ended at this time still belongs into the lists that a phone follows from morning till evening. */
export const isStillTold = (endedAt: number, now: number) => now - endedAt < TOLD_MS;
