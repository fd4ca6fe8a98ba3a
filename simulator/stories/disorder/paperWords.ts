/** What is written on each paper tells it from all others of its story. */
export const wordsOf = (number: number) => `Lucrarea nr.${number}`;

export function numberIn(record: unknown): number | null {
  const number = /nr\.(\d+)/.exec(JSON.stringify(record))?.[1];
  return number ? Number(number) : null;
}

export const taskOf = (workerId: string, number: number) => `task_${workerId}_${number}`;

/** It tells who has drawn it, and what he had read. */
export const signatureUnder = (workerId: string, text: string | null) => `<svg><!-- ${workerId}: ${text} --></svg>`;
