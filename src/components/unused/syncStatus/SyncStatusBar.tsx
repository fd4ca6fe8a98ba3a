/*
 * Shows a bar for the most pressing matter that syncBarState finds, and nothing when it finds
 * none. The same state supplies the id that is reported to the surface slot, and names the action
 * that a press looks up in a small table. If syncs have failed, a second button reads the failed
 * items from the offline service and opens them in a panel below. That list is a snapshot in local
 * state, taken at the press.
 */
import { router } from 'expo-router';
import { useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useSyncStatus } from '@/hooks';
import { useVisibleSurfaceSlot } from '@/hooks/useVisibleSurfaceSlot';
import { useMobileCopy } from '@/i18n';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { useAuthStore } from '@/store/authStore';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, RADII, TONES } from '@/theme/ink';
import { isSyncProtectedTable } from '@/utils/syncConstants';
import { Icon } from '../../Icon';
import { Pressable } from '../../Pressable';
import { type } from '../../pageStyles';
import { CopyText, FontScaleText } from '../../text';
import { syncBarState } from './barState';

/**
 * Derived from what the service answers, so the panel follows its shape without a second
 * declaration.
 */
type FailedItem = Awaited<ReturnType<typeof offlineSyncService.getFailedItems>>[number];

const SLOT_PRIORITY = 300;

/**
 * The keys are the action names that syncBarState puts into press. A new action there needs an
 * entry here under the same name.
 */
const actions = {
  // Reads the store at the moment of the press, so the bar needs no subscription to this function.
  // A rejection is dropped, and so is the result: the bar changes only when the session end in the
  // store does.
  refreshSession: () =>
    void useAuthStore
      .getState()
      .refreshSession()
      .catch(() => undefined),
  openReview: () => router.push('/attendance-review'),
};

/** Stands at the top of a screen while something needs the worker: a review, a new sign-in, or the internet. */
export function SyncStatusBar() {
  useMobileCopy();
  const sync = useSyncStatus();
  const sessionExpiresAt = useAuthStore((session) => session.sessionExpiresAt);
  const state = syncBarState(sync, sessionExpiresAt);
  // Null means that the panel is closed, while an empty array means that it is open with nothing
  // to list. An open panel doesn't follow later failures; closing and opening it reads them again.
  const [failures, setFailures] = useState<FailedItem[] | null>(null);
  // Has to run before the return below, both as a hook and because the null id is what gives the
  // slot up while the component stays mounted without a bar.
  useVisibleSurfaceSlot('banner', 'sync_status_bar', state?.id ?? null, SLOT_PRIORITY);
  if (!state) return null;

  // Offline or during a sync the bar keeps its text but loses its hint, its button role and its
  // handler. A session that ends today therefore shows offline as plain red text.
  const press = sync.isOnline && !sync.isSyncing ? state.press : undefined;
  // Closing needs no read. Opening waits for the service, and a failed read becomes an empty list,
  // so the panel still opens and says that there is nothing to show.
  const toggleDetails = async () => {
    if (failures) setFailures(null);
    else setFailures(await offlineSyncService.getFailedItems().catch(() => []));
  };
  const { tint, onTint } = TONES[state.tone];
  return (
    <View testID="sync-status-bar">
      <View style={[styles.bar, { backgroundColor: tint }]}>
        <Pressable
          accessibilityRole={press && 'button'}
          disabled={!press}
          onPress={press && actions[press.action]}
          style={styles.main}
        >
          <Icon name={state.icon} size={20} color={onTint} />
          <View style={styles.texts}>
            <FontScaleText accessibilityLiveRegion="polite" style={[styles.text, { color: onTint }]}>
              {state.text}
            </FontScaleText>
            {press && <FontScaleText style={styles.hint}>{press.hint}</FontScaleText>}
          </View>
        </Pressable>
        {sync.failedCount > 0 && (
          <Pressable
            accessibilityRole="button"
            aria-expanded={failures !== null}
            hitSlop={8}
            onPress={() => void toggleDetails()}
            style={styles.details}
          >
            <CopyText style={styles.detailsLabel}>Detalii</CopyText>
            <Icon name={failures ? 'chevron-up' : 'chevron-down'} size={14} color={INK_SURFACES.text} />
          </Pressable>
        )}
      </View>
      {failures && sync.failedCount > 0 && <FailedItems items={failures} />}
    </View>
  );
}

/**
 * Lists the items in the order in which they come, with the id as key, so ids must be unique
 * within the list. Table, operation and error appear as stored, without passing through the
 * translations. The error line is left out when it is empty, but the retry count is there even at
 * 0.
 */
function FailedItems({ items }: { items: readonly FailedItem[] }) {
  return (
    <View testID="sync-status-details" style={styles.panel}>
      {items.length === 0 ? (
        <CopyText style={styles.hint}>Nicio eroare de afișat</CopyText>
      ) : (
        <ScrollView nestedScrollEnabled contentContainerStyle={styles.items}>
          {items.map(({ id, table, operation, error, retries }) => (
            <View key={id}>
              <View style={styles.itemHeader}>
                <FontScaleText style={styles.table}>{table}</FontScaleText>
                <FontScaleText style={styles.operation}>{operation}</FontScaleText>
                {isSyncProtectedTable(table) && (
                  <View style={styles.protected}>
                    <Icon name="shield-checkmark" size={12} color={TONES.green.base} />
                    <CopyText style={styles.protectedLabel}>Protejat</CopyText>
                  </View>
                )}
              </View>
              {!!error && (
                <FontScaleText numberOfLines={2} style={styles.hint}>
                  {error}
                </FontScaleText>
              )}
              <FontScaleText style={styles.hint}>{`Reîncercări: ${retries}`}</FontScaleText>
            </View>
          ))}
        </ScrollView>
      )}
    </View>
  );
}

/**
 * The panel stops growing at a height of 200 and its content scrolls from there on. That is why
 * its ScrollView allows nested scrolling, which Android needs inside another scrolling view.
 */
const styles = StyleSheet.create({
  bar: { flexDirection: 'row', alignItems: 'center', gap: 10, paddingHorizontal: 16 },
  main: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: 10, minHeight: 48, paddingVertical: 8 },
  texts: { flex: 1 },
  text: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 15, lineHeight: 21 },
  hint: { fontFamily: FONTS.regular, fontSize: 13, lineHeight: 18, color: INK_SURFACES.textMuted },
  details: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 4,
    minHeight: 32,
    paddingHorizontal: 10,
    borderRadius: RADII.pill,
    backgroundColor: INK_SURFACES.surfaceHair,
  },
  detailsLabel: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 13, color: INK_SURFACES.text },
  panel: { maxHeight: 200, padding: 16, backgroundColor: TONES.red.tint },
  items: { gap: 12 },
  itemHeader: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 8 },
  table: { fontFamily: FONTS.bold, fontWeight: '700', fontSize: 14, lineHeight: 20, color: INK_SURFACES.text },
  operation: { ...type.small, fontSize: 12, lineHeight: 18, textTransform: 'uppercase' },
  protected: { flexDirection: 'row', alignItems: 'center', gap: 4 },
  protectedLabel: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 12, color: TONES.green.base },
});
