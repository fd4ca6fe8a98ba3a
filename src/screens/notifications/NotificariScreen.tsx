/*
 * Shows the signed-in worker's notifications in two sections, unread above read, under a door to
 * the conversations. The feed hook supplies the items, and both sections are derived from their
 * read flag on each render, so no second list has to be kept in step. Pressing a row hands its
 * item to the opening hook, while the button marks everything read through the store and then
 * syncs.
 */
import { Fragment } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { AuroraRule } from '@/components/Aurora';
import { Button } from '@/components/Button';
import { CentredNotice } from '@/components/hours/CentredNotice';
import { DoorRow } from '@/components/hours/DoorRow';
import { Page } from '@/components/Page';
import { LARGE_FONT_SCALE, type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { SignedInRoute } from '@/components/SignedInRoute';
import { FontScaleText } from '@/components/text';
import { useMinuteClock } from '@/hooks/hours/useMinuteClock';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { useNotificationFeed } from '@/hooks/useNotificationFeed';
import { useOpenWorkerNotification } from '@/hooks/useOpenWorkerNotification';
import { useMobileCopy, useTranslation } from '@/i18n';
import { captureFeedOwner, syncEarlierReads, type WorkerNotification } from '@/services/notifications';
import { useNotificationStore } from '@/store/notificationStore';
import { INK_SURFACES } from '@/theme/ink';
import { NotificationRow } from './NotificationRow';

/**
 * The feed's hooks sit in a child component, so they run only when SignedInRoute renders its
 * children.
 */
export function NotificariScreen() {
  return (
    <SignedInRoute>
      <NotificationFeed />
    </SignedInRoute>
  );
}

/** What the worker has seen need not be confirmed to the office: only an opened message is. */
async function markAllRead(): Promise<void> {
  // The owner is taken before the first await, so the sync below is for the worker who pressed,
  // even if the account changes in between. Without an owner nothing is marked.
  const worker = captureFeedOwner();
  if (!worker) return;
  // The sync starts only once the store has finished marking; if marking rejects, it is not
  // reached.
  await useNotificationStore.getState().markAllRead();
  await syncEarlierReads(worker);
}

function NotificationFeed() {
  const { copy } = useMobileCopy();
  const { t } = useTranslation();
  // An empty list alone does not say that there is nothing: wasFed tells "no notifications" from
  // "not known yet".
  const { items, wasFed } = useNotificationFeed();
  const { state } = useMobileSessionBootstrap();
  // Chooses the text for an empty feed that was not fed: these two states promise loading, any
  // other says that the feed cannot be updated now.
  const isAwaited = state === 'loading' || state === 'ready';
  const unread = items.filter(({ read }) => !read);
  const earlier = items.filter(({ read }) => read);
  // With large text the button leaves the title's action slot and stands above the sections. The
  // two places test opposite conditions, so it is never shown twice.
  const isLarge = useWindowDimensions().fontScale > LARGE_FONT_SCALE;
  // This is false when nothing is unread, which React renders as nothing, so the button goes away
  // with the last unread item.
  const readAll = unread.length > 0 && (
    <Button
      size="sm"
      variant="outline"
      icon="checkmark-done"
      label={copy('Toate citite')}
      onPress={() => void markAllRead()}
    />
  );
  return (
    <Page title={copy('Notificări')} action={!isLarge && readAll}>
      <DoorRow
        accessibilityLabel={copy('Deschide mesajele')}
        detail={copy('Conversațiile tale, inclusiv fotografii și mesaje vocale.')}
        icon="chatbubbles-outline"
        route="/conversatii"
        title={copy('Mesaje')}
      />
      <FontScaleText style={type.muted}>{t('workerScreens.inboxSubtitle')}</FontScaleText>
      <AuroraRule />
      {items.length === 0 && wasFed && (
        <CentredNotice
          body={copy(
            'Aici vezi când orele tale sunt aprobate, contestațiile primesc răspuns, materialele sunt gata sau ești programat la un loc de muncă.',
          )}
          icon="notifications-outline"
          title={copy('Nicio notificare nouă')}
        />
      )}
      {items.length === 0 && !wasFed && (
        <FontScaleText style={[type.muted, type.centred]}>
          {copy(isAwaited ? 'Se încarcă notificările…' : 'Notificările nu pot fi actualizate acum.')}
        </FontScaleText>
      )}
      {isLarge && readAll}
      <Section title={copy('Nou')} count={unread.length} items={unread} />
      <Section title={copy('Mai devreme')} items={earlier} />
    </Page>
  );
}

function Section({ title, count, items }: { title: string; count?: number; items: readonly WorkerNotification[] }) {
  const open = useOpenWorkerNotification();
  const now = useMinuteClock();
  // The return must stay below the hooks: a section empties and fills while mounted, and React
  // needs the same hooks on each render. Without it the label would stand over no rows. Dividers
  // go only before later rows, so three rows get two.
  if (items.length === 0) return null;
  return (
    <View>
      <SectionLabel title={title} count={count} />
      {items.map((item, place) => (
        <Fragment key={item.id}>
          {place > 0 && <View style={styles.divider} />}
          <NotificationRow item={item} now={now} onPress={() => void open(item)} />
        </Fragment>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  divider: { height: 1, backgroundColor: INK_SURFACES.surfaceHair },
});
