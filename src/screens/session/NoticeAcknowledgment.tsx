/*
 * Shows the firm's notice about time tracking and collects the worker's answer: a choice, consent
 * where a phone is used, an optional comment and a finger signature. The button opens only after
 * the end has been in view and nothing is missing; until then a link below it scrolls to the first
 * missing step. Sending stores the answer through the auth store, then starts tracking for those
 * who use a phone, then leaves for the start page. Since the session can change during each wait,
 * isCurrent is asked again after it.
 */
import { router } from 'expo-router';
import { useRef, useState } from 'react';
import { KeyboardAvoidingView, type LayoutChangeEvent, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { haptics } from '#platform/haptics';
import { Button } from '@/components/Button';
import { ChoiceRow } from '@/components/ChoiceRow';
import { FingerSignaturePad } from '@/components/FingerSignaturePad';
import { Heading, PageTitle } from '@/components/Heading';
import { layout, type } from '@/components/pageStyles';
import { WayBack } from '@/components/ScreenHeader';
import { TextField } from '@/components/TextField';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import { useEntered } from '@/hooks/useEntered';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useStateOf } from '@/hooks/useStateOf';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { alertService } from '@/services/feedback/alertService';
import {
  WORKER_NOTICE_CHOICE_LABELS,
  type WorkerNoticeDocument,
  WorkerNoticeRequestError,
} from '@/services/workerSession/workerNoticeClient';
import { useAuthStore, type WorkerNoticeChoice } from '@/store/authStore';
import { TONES } from '@/theme/ink';
import { type SignatureStroke, signatureHasInk, signatureSvg } from '@/utils/fingerSignature';
import { ContinueWithoutNotice } from './NoticeNotPublished';
import { formatDay } from './noticeTexts';
import { WorkerNoticeSections } from './WorkerNoticeSections';

/**
 * The rows appear in the order of the label keys. The cast is needed because Object.keys gives
 * plain strings.
 */
const CHOICES = Object.keys(WORKER_NOTICE_CHOICE_LABELS) as WorkerNoticeChoice[];
/**
 * Refusals that concern the text itself, where sending again cannot help; they lead to
 * onNoticeChanged.
 */
const CHANGED_CODES = ['notice_changed', 'notice_text_mismatch'];
type Step = 'signature' | 'choice' | 'consent';
/** Beside the button, and at the place itself. */
const HINTS: Readonly<Record<Step, { below: string; here: string }>> = {
  signature: {
    below: 'Semnează în chenar, apoi apasă „Am primit”.',
    here: 'Semnează în chenar, apoi apasă „Am primit”.',
  },
  choice: { below: 'Alege mai sus cum folosești aplicația.', here: 'Alege cum folosești aplicația.' },
  consent: {
    below: 'Bifează mai sus acordul pentru locul telefonului sau alege că nu folosești aplicația.',
    here: 'Bifează acordul sau alege că nu folosești aplicația.',
  },
};
/** Of the page, so that it is seen where the place belongs. */
const ROOM_ABOVE = 80;
/**
 * Characters, enforced by the comment field while typing.
 */
const LONGEST_COMMENT = 2000;
/** How close to the end counts as the end. */
const END_MARGIN = 48;
/** With longer pauses Android leaves out where a fling has ended. */
const EACH_FRAME_MS = 16;

interface NoticeAcknowledgmentProps {
  firmName: string;
  notice: WorkerNoticeDocument;
  /**
   * Called just before the answer is sent, so also when sending then fails. The way on without the
   * notice receives it too.
   */
  onAnswer: () => void;
  /** The firm has published another text meanwhile, which has to be read and signed anew. */
  onNoticeChanged: () => void;
}

export function NoticeAcknowledgment({ firmName, notice, onAnswer, onNoticeChanged }: NoticeAcknowledgmentProps) {
  const { copy } = useMobileCopy();
  const { top, bottom } = useSafeAreaInsets();
  const isCurrent = useWorkerPrivateSessionCurrent();
  // The rest holds the three handlers that measure reading; they have to be spread on the same
  // ScrollView that carries the notice.
  const { hasReadToEnd, ...readingEvents } = useReadToEnd();
  const [choice, setChoice] = useState<WorkerNoticeChoice | null>(null);
  const [hasPhoneConsent, setPhoneConsent] = useState(false);
  // Tied to the notice id alone, so a new text under the same id keeps the same key for the
  // comment.
  const [comment, setComment] = useEntered('notice_comment', notice.noticeId, '');
  // The key also holds the hash of the text, so strokes drawn under one text are not filed under
  // another.
  const [strokes, setStrokes] = useStateOf<readonly SignatureStroke[]>(`${notice.noticeId} ${notice.textSha256}`, []);
  const isSigned = signatureHasInk(strokes);
  // Turns off page scrolling while a finger draws, which would otherwise move the page under the
  // signature.
  const [isDrawing, setDrawing] = useState(false);
  const { isBusy, run } = useOneAtATime();
  const [hasFailed, setFailed] = useState(false);

  const usesPhone = choice === 'personal_phone' || choice === 'work_phone';
  // Gives the first open step, in the order signature, choice, consent, though the pad lies below
  // the choices. Signed with 'work_phone' but no consent gives 'consent'; signed with 'no_app'
  // gives null, as consent is asked only for a phone. The last null replaces the false of a
  // finished chain.
  const missing: Step | null =
    (!isSigned && 'signature') || (!choice && 'choice') || (usesPhone && !hasPhoneConsent && 'consent') || null;

  // Over a long text, what is missing may lie far from the button that waits for it.
  const page = useRef<ScrollView>(null);
  // Kept in a ref, as layout changes need no new render. Each value is relative to the parent of
  // its view.
  const places = useRef<Record<Step, number>>({ signature: 0, choice: 0, consent: 0 });
  // The step last asked for through the link below the button; until it is tapped, no hint shows
  // at the places.
  const [shown, setShown] = useState<Step | null>(null);
  const placeOf = (step: Step) => (event: LayoutChangeEvent) => {
    places.current[step] = event.nativeEvent.layout.y;
  };
  const showMissing = (step: Step) => {
    setShown(step);
    // The consent box lies inside the choice group, so its own y counts from there. With choice at
    // 1200 and consent at 150 the place is 1350; with a top inset of 40 the page scrolls to 1350 -
    // 40 - 80 = 1230.
    const y = places.current[step] + (step === 'consent' ? places.current.choice : 0);
    // Near the start of the page the difference can fall below zero, so it is held at 0.
    page.current?.scrollTo({ y: Math.max(0, y - top - ROOM_ABOVE) });
  };
  // Needs both conditions: the hint goes away once its step is done, even though shown still names
  // it.
  const hintAt = (step: Step) =>
    shown === step && missing === step && <FontScaleText style={type.warning}>{copy(HINTS[step].here)}</FontScaleText>;

  const choose = (next: WorkerNoticeChoice) => {
    setChoice(next);
    // Consent given earlier must not come back unasked when he returns to a phone choice. Moving
    // between the two phone choices keeps it.
    if (next === 'no_app') setPhoneConsent(false);
  };

  /** Answers whether the worker can leave the screen. */
  async function startTracking(): Promise<boolean> {
    // Refused permission does not hold the worker here: tracking is then not enabled, but the
    // answer is still true while the session is current.
    const hasLocation = await seamlessTracking.requestPermissions();
    // The permission dialog can stay open for long, so both the session and the stored consent are
    // read afresh before tracking is enabled.
    if (!isCurrent() || useAuthStore.getState().trackingConsentAccepted !== true) return false;
    if (hasLocation) await seamlessTracking.enable();
    return isCurrent();
  }

  async function send(): Promise<void> {
    // Repeats the conditions of the disabled button and adds the session, which may have changed
    // since the last render. It also narrows choice to a real value for the request.
    if (!isCurrent() || !hasReadToEnd || missing || !choice) return;
    onAnswer();
    haptics.impact('medium');
    try {
      // The id and hash say exactly which text was signed. A comment of blanks is left out
      // altogether, because spreading an empty string adds no field.
      await useAuthStore.getState().acknowledgeWorkerNotice({
        noticeId: notice.noticeId,
        textSha256: notice.textSha256,
        choice,
        phoneAccessConsent: usesPhone && hasPhoneConsent,
        ...(comment.trim() && { comment: comment.trim() }),
        signatureSvg: signatureSvg(strokes),
      });
      // Cleared only after the answer was accepted, so a failed attempt keeps what was written.
      setComment('');
      // Order matters: tracking starts only after the answer is stored, since startTracking reads
      // the accepted consent from the store. With 'no_app' that step is skipped.
      if (!isCurrent() || (usesPhone && !(await startTracking()))) return;
      haptics.notification('success');
      router.replace('/');
    } catch (error) {
      // A failure that arrives after the session has changed belongs to someone else, so it is
      // dropped without a message.
      if (!isCurrent()) return;
      // Stays true from the first failure on; it brings up the way to manual time tracking
      // whenever no request is running.
      setFailed(true);
      const message = (error instanceof Error && error.message) || 'Nu s-a putut trimite. Încearcă din nou.';
      void alertService.show({ title: copy('Nu s-a trimis'), message: copy(message) });
      // The alert is not awaited, so the caller learns of the changed text at once and not after
      // the message is closed.
      if (error instanceof WorkerNoticeRequestError && CHANGED_CODES.includes(error.code)) onNoticeChanged();
    }
  }

  return (
    <KeyboardAvoidingView behavior="padding" style={[layout.page, { paddingTop: top }]} testID="firm-notice-screen">
      <WayBack />
      <ScrollView
        ref={page}
        {...readingEvents}
        keyboardShouldPersistTaps="handled"
        scrollEnabled={!isDrawing}
        scrollEventThrottle={EACH_FRAME_MS}
        contentContainerStyle={[styles.content, { paddingBottom: bottom + 24 }]}
        testID="firm-notice-scroll"
      >
        <View style={styles.intro}>
          <FontScaleText style={type.kicker}>{copy('INFORMAREA DESPRE PONTAJ')}</FontScaleText>
          <PageTitle text={firmName} />
          <FontScaleText style={type.muted}>
            {copy('Citește-o până la capăt. Durează câteva minute. Apoi alegi cum folosești aplicația.')}
          </FontScaleText>
        </View>
        {notice.inConsultation && (
          <View style={[layout.card, styles.consultation]}>
            <FontScaleText style={type.warning}>
              {copy('Orvanta pornește pe {{day}}. Până atunci poți trimite observații.', {
                day: formatDay(notice.inForceFrom),
              })}
            </FontScaleText>
          </View>
        )}
        <WorkerNoticeSections document={notice} />

        <View onLayout={placeOf('choice')} style={styles.group}>
          <Heading text={copy('Alegerea ta')} />
          {hintAt('choice')}
          <View accessibilityRole="radiogroup" style={styles.group}>
            {CHOICES.map((one) => (
              <ChoiceRow
                key={one}
                kind="radio"
                label={copy(WORKER_NOTICE_CHOICE_LABELS[one])}
                isChosen={choice === one}
                onPress={() => choose(one)}
                testID={`firm-notice-choice-${one}`}
              />
            ))}
          </View>
          {usesPhone && (
            <View onLayout={placeOf('consent')} style={styles.group}>
              {hintAt('consent')}
              <ChoiceRow
                kind="checkbox"
                label={copy(
                  'Sunt de acord ca aplicația să folosească locul telefonului, numai în programul de lucru. Îmi pot retrage acordul oricând, la Confidențialitate.',
                )}
                isChosen={hasPhoneConsent}
                onPress={() => setPhoneConsent(!hasPhoneConsent)}
                testID="firm-notice-phone-consent"
              />
            </View>
          )}
        </View>

        <View style={styles.group}>
          <Heading text={copy('Observații (dacă ai)')} />
          <TextField
            accessibilityLabel={copy('Observații (dacă ai)')}
            multiline
            maxLength={LONGEST_COMMENT}
            value={comment}
            onChangeText={setComment}
            placeholder={copy('Scrie aici ce vrei să știe firma')}
            testID="firm-notice-comment"
          />
        </View>

        <View onLayout={placeOf('signature')} style={styles.group}>
          {hintAt('signature')}
          <FingerSignaturePad
            strokes={strokes}
            onDraw={setStrokes}
            onClear={() => setStrokes([])}
            onDrawingChange={setDrawing}
            testID="firm-notice-signature"
          />
        </View>

        <View style={styles.group}>
          <Button
            size="lg"
            accessibilityLabel={copy('Am primit')}
            isBusy={isBusy}
            isDisabled={!hasReadToEnd || !!missing}
            label={isBusy ? '' : copy('Am primit')}
            onPress={() => run(send)}
            testID="firm-notice-acknowledge"
          />
          <View accessibilityLiveRegion="polite" style={styles.hint}>
            {!hasReadToEnd && (
              <FontScaleText style={[type.small, type.centred]}>
                {copy('Butonul se activează după ce citești până la capăt.')}
              </FontScaleText>
            )}
            {hasReadToEnd && missing && (
              <TextLink label={copy(HINTS[missing].below)} onPress={() => showMissing(missing)} />
            )}
          </View>
          {hasFailed && !isBusy && (
            <ContinueWithoutNotice onAnswer={onAnswer} label={copy('Prefer pontaj manual')} variant="secondary" />
          )}
        </View>
      </ScrollView>
    </KeyboardAvoidingView>
  );
}

/** Stays true once the end has been in view; a notice that fits on the screen is in view at once. */
function useReadToEnd() {
  const [hasReadToEnd, setReadToEnd] = useState(false);
  // A ref, since it changes with each scroll event and only the crossing of the end has to render.
  const measured = useRef({ visible: 0, content: 0, offset: 0 });
  // Takes just the sizes an event knows and keeps the others, so layout and content size may
  // arrive in either order.
  const measure = (change: Partial<typeof measured.current>) => {
    measured.current = { ...measured.current, ...change };
    const { visible, content, offset } = measured.current;
    // With 700 visible of 3000, the end is reached at offset 2252, as 2252 + 700 = 3000 - 48. A
    // content of 600 passes at offset 0. The checks for zero are needed: before anything is
    // measured, 0 >= -48 would already count as read.
    if (visible > 0 && content > 0 && offset + visible >= content - END_MARGIN) setReadToEnd(true);
  };
  return {
    hasReadToEnd,
    // Covers a notice that fits on the screen, which may never send a scroll event.
    onLayout: (event: { nativeEvent: { layout: { height: number } } }) =>
      measure({ visible: event.nativeEvent.layout.height }),
    onContentSizeChange: (_width: number, content: number) => measure({ content }),
    // Brings all three sizes at once, so the comparison uses values of the same moment.
    onScroll: (event: {
      nativeEvent: {
        contentOffset: { y: number };
        contentSize: { height: number };
        layoutMeasurement: { height: number };
      };
    }) => {
      const { contentOffset, contentSize, layoutMeasurement } = event.nativeEvent;
      measure({ offset: contentOffset.y, content: contentSize.height, visible: layoutMeasurement.height });
    },
  };
}

const styles = StyleSheet.create({
  content: { width: '100%', maxWidth: 640, alignSelf: 'center', gap: 28, paddingHorizontal: 20, paddingTop: 20 },
  intro: { gap: 6 },
  consultation: { backgroundColor: TONES.amber.tint, borderColor: TONES.amber.tint },
  group: { gap: 10 },
  hint: { alignItems: 'center' },
});
