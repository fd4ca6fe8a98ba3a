/*
 * Turns what the worker types into rows to choose from. A typed name is searched after a short
 * pause, an empty one brings up the recent picks, and a picked material closes the list. The form
 * owns the value: typing and picking only report a new one through onChange, and the next render
 * derives the search from it.
 */
import { useEffect, useState } from 'react';
import {
  type MaterialCatalogRow,
  type MaterialPick,
  readRecentMaterialPicks,
  rememberMaterialPick,
  searchMaterialCatalog,
} from '@/services/materials/catalog';
import { materialRequestDraftKey } from '@/services/materials/drafts/requestDraft';
import { isCompleteOwner } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import { timers } from '@/utils/time';
import { useWorkerSession } from '../useWorkerSession';

const TYPING_PAUSE_MS = 300;
const SHORTEST_SEARCH = 2;
const SHOWN_RESULTS = 5;

export interface MaterialCatalogOptions {
  value: MaterialPick;
  onChange(pick: MaterialPick): void;
  search?: typeof searchMaterialCatalog;
}

/** What the picker offers: the catalogue's answer to the typed name, or the recent picks while there is none. */
export function useMaterialCatalog(options: MaterialCatalogOptions) {
  const { value, onChange, search = searchMaterialCatalog } = options;
  const { session } = useWorkerSession();
  /** Names the worker's recent picks, which all forms share. */
  const cacheKey = (isCompleteOwner(session) && attempt(() => materialRequestDraftKey(session))) || null;
  const [results, setResults] = useState<MaterialCatalogRow[]>([]);
  const [isUnavailable, setUnavailable] = useState(false);
  const [recent, setRecent] = useState<{ cacheKey: string | null; rows: MaterialCatalogRow[] } | null>(null);
  const [picksMade, setPicksMade] = useState(0);
  const name = value.name.trim();
  // The trimmed name is sought only while no material is picked: "c " gives null, "ci" gives a
  // search.
  const sought = !value.materialId && name.length >= SHORTEST_SEARCH ? name : null;

  // biome-ignore lint/correctness/useExhaustiveDependencies: each pick changes what is stored
  useEffect(() => {
    // Each run has its own flag, so an answer that arrives after the key changed or the component
    // left is dropped.
    let isLatest = true;
    void readRecentMaterialPicks(cacheKey).then((rows) => isLatest && setRecent({ cacheKey, rows }));
    return () => {
      isLatest = false;
    };
  }, [cacheKey, picksMade]);

  useEffect(() => {
    if (!sought) return setResults([]);
    let isLatest = true;
    const pause = timers.setTimeout(async () => {
      // A rejected search becomes null: it marks the catalogue unavailable but leaves the former
      // rows, whereas an answer that is not 'ready' clears them.
      const answer = await search(session, sought).catch(() => null);
      if (!isLatest) return;
      setUnavailable(answer?.kind !== 'ready');
      if (answer) setResults(answer.kind === 'ready' ? answer.rows.slice(0, SHOWN_RESULTS) : []);
    }, TYPING_PAUSE_MS);
    return () => {
      isLatest = false;
      // Clearing the timer stops a search that has not begun; the flag above silences one that
      // has.
      timers.clearTimeout(pause);
    };
  }, [session, sought, search]);

  // Rows carry the key they were read for, so those of a former session are not shown while the
  // new read runs.
  const recentRows = recent?.cacheKey === cacheKey ? recent.rows : [];
  const rows = name ? results : recentRows;
  return {
    offered: value.materialId ? [] : rows,
    isUnavailable: isUnavailable && name !== '',
    // Changed text no longer names the picked material, so its id goes, which lets the search
    // start again. The unit stays.
    type: (text: string) => onChange({ name: text, materialId: null, unit: value.unit }),
    pick(row: MaterialCatalogRow) {
      onChange({ name: row.name, materialId: row.materialId, unit: row.unit || null });
      setResults([]);
      // The count goes up only once the pick is stored, so the reread that it sets off can find
      // it.
      void rememberMaterialPick(cacheKey, row).then(() => setPicksMade((count) => count + 1));
    },
  };
}
