import { router } from 'expo-router';
import { Fragment } from 'react';
import { Pressable, StyleSheet, useWindowDimensions, View } from 'react-native';
import { AuroraRule } from '@/components/Aurora';
import { Button } from '@/components/Button';
import { Icon } from '@/components/Icon';
import { Page } from '@/components/Page';
import { LARGE_FONT_SCALE } from '@/components/pageStyles';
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
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, RADII } from '@/theme/ink';
import { NotificationRow } from './NotificationRow';

export function NotificariScreen() {
  return (
    <SignedInRoute>
      <NotificationFeed />
    </SignedInRoute>
  );
}

/** What the worker has seen need not be confirmed to the office: only an opened message is. */
async function markAllRead(): Promise<void> {
  const worker = captureFeedOwner();
  if (!worker) return;
  await useNotificationStore.getState().markAllRead();
  await syncEarlierReads(worker);
}

function NotificationFeed() {
  const { copy } = useMobileCopy();
  const { t } = useTranslation();
  const { items, wasFed } = useNotificationFeed();
  const { state } = useMobileSessionBootstrap();
  const isAwaited = state === 'loading' || state === 'ready';
  const unread = items.filter(({ read }) => !read);
  const earlier = items.filter(({ read }) => read);
  const isLarge = useWindowDimensions().fontScale > LARGE_FONT_SCALE;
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
      <MessagesShortcut />
      <FontScaleText style={styles.subtitle}>{t('workerScreens.inboxSubtitle')}</FontScaleText>
      <AuroraRule />
      {items.length === 0 && wasFed && <NothingYet />}
      {items.length === 0 && !wasFed && (
        <FontScaleText style={[styles.muted, styles.centred]}>
          {copy(isAwaited ? 'Se încarcă notificările…' : 'Notificările nu pot fi actualizate acum.')}
        </FontScaleText>
      )}
      {isLarge && readAll}
      <Section title={copy('Nou')} count={unread.length} items={unread} />
      <Section title={copy('Mai devreme')} items={earlier} />
    </Page>
  );
}

function MessagesShortcut() {
  const { copy } = useMobileCopy();
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={copy('Deschide mesajele')}
      onPress={() => router.push('/conversatii')}
      style={({ pressed }) => [styles.messages, pressed && styles.pressed]}
    >
      <Icon name="chatbubbles-outline" size={24} color={INK_SURFACES.text} />
      <View style={styles.messagesText}>
        <FontScaleText style={styles.strong}>{copy('Mesaje')}</FontScaleText>
        <FontScaleText style={styles.muted}>
          {copy('Conversațiile tale, inclusiv fotografii și mesaje vocale.')}
        </FontScaleText>
      </View>
      <Icon name="chevron-forward" size={18} color={INK_SURFACES.textFaint} />
    </Pressable>
  );
}

function NothingYet() {
  const { copy } = useMobileCopy();
  return (
    <View style={styles.empty}>
      <Icon name="notifications-outline" size={34} color={INK_SURFACES.textMuted} />
      <FontScaleText style={[styles.strong, styles.centred]}>{copy('Nicio notificare nouă')}</FontScaleText>
      <FontScaleText style={[styles.muted, styles.centred]}>
        {copy(
          'Aici vezi când orele tale sunt aprobate, contestațiile primesc răspuns, materialele sunt gata sau ești programat la un loc de muncă.',
        )}
      </FontScaleText>
    </View>
  );
}

function Section({ title, count, items }: { title: string; count?: number; items: readonly WorkerNotification[] }) {
  const open = useOpenWorkerNotification();
  const now = useMinuteClock();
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

const semibold = { fontFamily: FONTS.semibold, fontWeight: '600', color: INK_SURFACES.text } as const;

const styles = StyleSheet.create({
  pressed: { opacity: 0.7 },
  messages: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 14,
    padding: 16,
    borderRadius: RADII.card,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surface,
  },
  messagesText: { flex: 1, gap: 2 },
  strong: { ...semibold, fontSize: 17, lineHeight: 23 },
  muted: { fontFamily: FONTS.regular, fontSize: 15, lineHeight: 21, color: INK_SURFACES.textMuted },
  subtitle: { fontFamily: FONTS.regular, fontSize: 16, lineHeight: 23, color: INK_SURFACES.textMuted },
  empty: { alignItems: 'center', gap: 10, paddingVertical: 32 },
  centred: { textAlign: 'center' },
  divider: { height: 1, backgroundColor: INK_SURFACES.surfaceHair },
});
