/*
 * Gathers what is new for the worker into one card: the office's last message, one piece of work
 * and one notification, each with its own loading and error state. The outer component ties
 * everything to the signed-in session, the middle one collects the updates and decides whether
 * there is news, and the panel draws them. Without news only the two doors to messages and work
 * remain. Tomorrow's work stands in a card of its own, whichever of the two is shown.
 */
import { memo } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { AuroraRule } from '@/components/Aurora';
import { Button } from '@/components/Button';
import { look } from '@/components/hours/look';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { workerPrivateSessionKey } from '@/store/signedIn';
import { INK_SURFACES } from '@/theme/ink';
import { HomeWorkRow, OfficeRow, TopNotificationRow } from './rows';
import { officePreview } from './updatesRules';
import { type HomeUpdates, useHomeUpdates } from './useHomeUpdates';
import type { HomeWork } from './workbenchItems';

/** What is new for the worker: the office's last word, the next piece of work, the newest notification. */
export const HomeUpdatesPanel = memo(({ work }: { work: HomeWork }) => {
  const sessionKey = useAuthStore(workerPrivateSessionKey);
  // The key remounts the subtree when the session changes, so state held in it for one worker is
  // not carried over to the next. Without a session nothing is mounted, and the updates hook does
  // not run.
  return sessionKey ? <OwnedUpdates key={sessionKey} work={work} /> : null;
});

function OwnedUpdates({ work }: { work: HomeWork }) {
  useMobileCopy();
  // Called once here and handed down, so the panel, the doors and tomorrow's rows draw from the
  // same result.
  const updates = useHomeUpdates(work);
  const { notification, workItem, workState, feedState, tomorrow, workbench } = updates;
  const preview = officePreview(updates.office);
  // A read under way or failed counts as news, because the panel is where its spinner or its retry
  // link appears. Without this, a failure with nothing to show would look like a quiet day.
  const isUnsettled = [workState, feedState].some((state) => state === 'loading' || state === 'error');
  // Null is the only preview that means no office row, hence the explicit comparison. The panel
  // ends with the doors itself, so they are present in both branches.
  const hasNews = preview !== null || notification || workItem || isUnsettled;
  return (
    <>
      {hasNews ? <Panel {...updates} preview={preview} /> : <Doors {...updates} />}
      {tomorrow.length > 0 && (
        <View style={look.card}>
          <CopyText accessibilityRole="header" style={type.strong}>
            Mâine
          </CopyText>
          {tomorrow.map((item) => (
            <HomeWorkRow key={item.id} item={item} state={workbench} />
          ))}
        </View>
      )}
    </>
  );
}

/**
 * The preview is taken out of the props and passed to the office row apart from the rest.
 */
function Panel({ preview, ...updates }: HomeUpdates & { preview: string | null }) {
  const { copy } = useMobileCopy();
  const { offline, workItem, workbench, notification, workState, feedState, open } = updates;
  // Used only where there is no item to show: a saved item stays in view while it is being
  // refreshed, without a spinner.
  const busy = (label: string) => <ActivityIndicator accessibilityLabel={label} color={INK_SURFACES.textMuted} />;
  // Items and errors are separate: a failed read adds its link below an item that is still there.
  // When offline, the office's retry link and the note about saved work are left out, as the line
  // at the top already says that the data is what was last saved. Failed work and notifications
  // lead to their own lists, while the office is read again in place.
  return (
    <View style={look.card} testID="home-updates">
      <View style={layout.row}>
        <CopyText accessibilityRole="header" style={[type.strong, layout.grow]}>
          Pentru tine
        </CopyText>
        <CopyText style={look.note}>{offline ? 'Salvat pe telefon' : 'Astăzi'}</CopyText>
      </View>
      <AuroraRule />
      {offline && <CopyText style={look.note}>Fără internet · ultimele informații salvate</CopyText>}
      {preview !== null && <OfficeRow {...updates} preview={preview} />}
      {updates.office.state === 'error' && !offline && (
        <TextLink label={copy('Încearcă din nou')} onPress={updates.reload} />
      )}

      {workItem ? (
        <HomeWorkRow item={workItem} state={workbench} />
      ) : (
        workState === 'loading' && busy(copy('Se încarcă lucrările…'))
      )}
      {workState === 'error' && (
        <TextLink
          label={copy('Lucrările nu pot fi actualizate acum. Deschide lista pentru a reîncerca.')}
          onPress={() => open('/teren')}
          tone="amber"
        />
      )}
      {!offline && workItem && workbench.saved && <CopyText style={look.note}>Lucrări salvate pe telefon</CopyText>}

      {notification ? (
        <TopNotificationRow item={notification} onPress={() => updates.openNotification(notification)} />
      ) : (
        feedState === 'loading' && busy(copy('Se încarcă notificările…'))
      )}
      {feedState === 'error' && (
        <TextLink
          label={copy('Notificările nu pot fi actualizate acum.')}
          onPress={() => open('/notificari')}
          tone="amber"
        />
      )}
      {updates.hasOpenFailed && (
        <CopyText accessibilityRole="alert" style={type.warning}>
          Notificarea nu a putut fi deschisă. Încearcă din nou.
        </CopyText>
      )}
      <Doors {...updates} />
    </View>
  );
}

function Doors({ open }: HomeUpdates) {
  const { copy } = useMobileCopy();
  // The short label is what fits on a half-width button; the spoken one says in full where it
  // leads. The route doubles as the React key, so it must differ between doors.
  const doors = [
    { label: copy('Mesaje'), spoken: copy('Toate mesajele'), icon: 'chatbubbles-outline', route: '/conversatii' },
    { label: copy('Lucrări'), spoken: copy('Toate lucrările'), icon: 'list-outline', route: '/teren' },
  ] as const;
  return (
    <View style={styles.doors}>
      {doors.map(({ label, spoken, icon, route }) => (
        <Button
          key={route}
          accessibilityLabel={spoken}
          label={label}
          isHalf
          onPress={() => open(route)}
          size="sm"
          variant="secondary"
          icon={icon}
        />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  doors: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
});
