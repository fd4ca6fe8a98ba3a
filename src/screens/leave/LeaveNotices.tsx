/*
 * Gathers what the worker should know about requests stored on the phone: how many wait, which
 * were refused, whether the queue can be read, the screen's last message and the word that a
 * request was sent. Each notice has its own condition, so several can show together. All of it is
 * read from the screen state; the one thing animated here is the fade of the sent notice. Warning
 * is exported because the form uses it as well.
 */
import { useEffect } from 'react';
import { Animated, View } from 'react-native';
import { OutboxStopped } from '@/components/fieldWork/OutboxStopped';
import { settle, useAnimatedValue } from '@/components/motion';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText } from '@/components/text';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useMobileCopy, useTranslation } from '@/i18n';
import { describeRefused } from '@/services/refusals';
import { pendingSubmissionsService } from '@/services/submissions';
import { Remark } from './Remark';
import type { LeaveScreenState } from './useLeaveScreen';

/** What waits on the phone, what went wrong, and what has arrived. */
export function LeaveNotices({ screen, onReopened }: { screen: LeaveScreenState; onReopened(): void }) {
  const { copy } = useMobileCopy();
  const { t } = useTranslation();
  const { queued, message } = screen;
  // Refused requests stay in the queue and count towards the total. With three queued and one
  // refused the title says three, the refused one also goes to OutboxStopped, and the line about
  // waiting is left out because it would not hold for all three.
  const refused = queued.requests.filter(pendingSubmissionsService.wasRefused);
  const count = queued.requests.length;
  return (
    <>
      {count > 0 && (
        <View style={layout.card}>
          <Remark
            icon="phone-portrait-outline"
            tone="amber"
            title={t('workerScreens.localLeaveRequests', { count })}
            text={refused.length > 0 ? undefined : copy('Așteaptă trimiterea, nu sunt încă aprobate.')}
          >
            <TextLink label={copy('Reîncearcă trimiterea')} onPress={screen.retrySending} />
          </Remark>
        </View>
      )}
      <OutboxStopped actions={refused.map(describeRefused)} noun="request" onReopened={onReopened} />
      {queued.state === 'error' && (
        <Warning
          text="Cererile salvate pe telefon nu pot fi citite momentan."
          action={{ label: 'Încearcă din nou', onPress: queued.refresh }}
        />
      )}
      {queued.state === 'loading' && <CopyText style={type.small}>Se verifică cererile salvate…</CopyText>}
      {!!message && <Warning text={message} />}
      {screen.wasSent && <RequestSent />}
    </>
  );
}

/** Its texts are looked up here. */
export function Warning({ text, action }: { text: string; action?: { label: string; onPress: () => void } }) {
  // CopyText is given the message as it is, but TextLink needs a label already looked up, so
  // callers pass both untranslated.
  const { copy } = useMobileCopy();
  return (
    <View>
      <CopyText accessibilityRole="alert" style={type.warning}>
        {text}
      </CopyText>
      {action && <TextLink label={copy(action.label)} onPress={action.onPress} />}
    </View>
  );
}

/**
 * Mounted only while wasSent is true. A new submission sets that to false first, so the next
 * success mounts this again and the fade starts from 0.
 */
function RequestSent() {
  const { t } = useTranslation();
  const reducedMotion = useReducedMotion();
  const opacity = useAnimatedValue(0);
  // Whatever settle returns becomes the effect's cleanup, run on unmount or when the motion
  // setting changes.
  useEffect(() => settle([[opacity, 1, { duration: 180 }]], { reducedMotion }), [opacity, reducedMotion]);
  return (
    <Animated.View style={[layout.card, { opacity }]}>
      <Remark
        icon="checkmark-circle"
        tone="green"
        title={t('workerScreens.requestSent')}
        text={t('workerScreens.awaitDecision')}
      />
    </Animated.View>
  );
}
