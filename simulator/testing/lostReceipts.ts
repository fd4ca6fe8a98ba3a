import type { Backend } from '../backend';

const RECEIPT_CALLS = ['attendanceMobileIngest:ingestBatch', 'attendanceMobileIngest:lookupExactReceipts'];
const PAIRS = 20;

/** The backend does what it is asked, but every second answer with receipts never arrives, beginning with the next. */
export function loseEverySecondReceipt(controls: Backend['controls']): void {
  for (const target of RECEIPT_CALLS) {
    for (let pair = 0; pair < PAIRS; pair += 1) {
      controls.addFault({ target, times: 1, fault: { do: 'drop' } });
      controls.addFault({ target, times: 1, fault: { do: 'delay', ms: 0 } });
    }
  }
}
