/*
 * Keeps a lasting map from site ids to names for each worker of a company. keepSiteNames merges
 * newly told names into the stored ones and then tells the followers, who get no names with the
 * call and have to read them through readSiteNames.
 */
import { keyValue } from '#platform/keyValue';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import type { SessionOwner } from '@/store/authStore';
import { Listeners } from '@/utils/listeners';
import { isRecord } from '@/utils/plainData';

export type SiteNames = Readonly<Record<string, string>>;

const MOST_NAMES = 300;

const keyOf = ({ companyId, workerId }: SessionOwner) => `@site_names_v1:${companyId}:${workerId}`;

const changes = new Listeners();
export const onSiteNamesKept = changes.add;

/**
 * Nothing stored, or JSON that is not a record, reads as no names.
 */
function namesIn(text: string | null): SiteNames {
  const stored: unknown = JSON.parse(text ?? '{}');
  return isRecord(stored) ? (stored as SiteNames) : {};
}

/** Also of sites that the office no longer tells him of: what he wrote there is still about them. */
export const readSiteNames = async (worker: SessionOwner): Promise<SiteNames> =>
  namesIn(await keyValue.getItem(keyOf(worker)));

export async function keepSiteNames(worker: SessionOwner, sites: readonly BootstrapProject[]): Promise<void> {
  // A site without a name is left out, so a name kept for it earlier survives.
  const told = Object.fromEntries(sites.flatMap(({ _id, name }) => (name ? [[_id, name]] : [])));
  await keyValue.update(keyOf(worker), (text) => {
    // Told ids are taken out of the former ones and added again at the end, so the order runs from
    // the longest untold to the latest. slice then drops from the front: 290 former and 20 told
    // names lose the first 10.
    const former = Object.entries(namesIn(text)).filter(([id]) => !(id in told));
    return JSON.stringify(Object.fromEntries([...former, ...Object.entries(told)].slice(-MOST_NAMES)));
  });
  // Comes after the awaited write, so that a follower who reads at once finds the new names.
  changes.tell();
}
