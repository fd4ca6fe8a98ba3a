/*
 * Draws one material request as a card: a head with number and state, a row of step dots, a
 * caption with an icon, and whatever the caller puts at the bottom. The request's status drives
 * it: requestStatusLook turns it into label, tones and step number, and the card and its stepper
 * each ask it for themselves. The caption text alone is made from the whole request, in the
 * worker's locale.
 */
import { Fragment, type ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import {
  captionFor,
  type MaterialRequestRecord,
  REQUEST_STEPS,
  requestStatusLook,
} from '@/services/materials/requestRecord';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { CardHead } from '../fieldWork/pieces';
import { decorative, Icon, type IconName } from '../Icon';
import { layout, type } from '../pageStyles';
import { FontScaleText } from '../text';
import { materialSheetStyles } from './materialSheetStyles';

/**
 * Keyed by status. One without an entry here gets 'time-outline' where the card looks it up.
 */
const CAPTION_ICONS: Readonly<Record<string, IconName>> = {
  ready: 'arrow-forward',
  delivered: 'calendar-outline',
  completed: 'calendar-outline',
};

interface RequestCardProps {
  request: MaterialRequestRecord;
  /** At the bottom of the card. */
  children?: ReactNode;
}

export function RequestCard({ request, children }: RequestCardProps) {
  const { copy, locale } = useMobileCopy();
  const { requestNumber, status } = request;
  // The head and the caption are coloured apart: tone goes to the head, captionTone to the icon
  // and text under the steps.
  const { label, tone, captionTone } = requestStatusLook(status);
  const captionColor = TONES[captionTone].base;
  return (
    <View style={[layout.card, materialSheetStyles.group]}>
      <CardHead
        icon="cube-outline"
        title={requestNumber ? copy('Cererea {{number}}', { number: requestNumber }) : copy('Cerere de materiale')}
        state={copy(label)}
        tone={TONES[tone]}
      />
      <StatusStepper status={status} />
      <View style={layout.row}>
        <Icon name={CAPTION_ICONS[status] ?? 'time-outline'} size={20} color={captionColor} />
        <FontScaleText style={[type.small, layout.grow, { color: captionColor }]}>
          {captionFor(request, locale)}
        </FontScaleText>
      </View>
      {children}
    </View>
  );
}

/**
 * Counts from 1, like the step in a status look, so 0 is free to mean no step.
 */
const STEPS = Array.from({ length: REQUEST_STEPS }, (_, index) => index + 1);

/** How far a request has come. The caption below it says the same in words. */
export function StatusStepper({ status }: Pick<MaterialRequestRecord, 'status'>) {
  const { step: current } = requestStatusLook(status);
  // A status without a step, or with step 0, draws no stepper, and the card goes straight on to
  // its caption.
  if (!current) return null;
  return (
    <View {...decorative} style={styles.steps}>
      {STEPS.map((step) => (
        <Fragment key={step}>
          {step > 1 && <View style={[styles.line, step <= current && styles.doneLine]} />}
          <View style={[styles.dot, step < current && styles.doneDot, step === current && currentDot(step)]} />
        </Fragment>
      ))}
    </View>
  );
}

/**
 * On the last step doneDot comes after large, so its green replaces the blue: the dot stays big
 * but reads as finished. At step 2 of more, dot 1 is small and green, the line to dot 2 is tinted
 * green, dot 2 is large and blue, and the rest stay grey.
 */
const currentDot = (step: number) => (step === REQUEST_STEPS ? [styles.large, styles.doneDot] : styles.large);

const styles = StyleSheet.create({
  steps: { flexDirection: 'row', alignItems: 'center', minHeight: 16 },
  line: { flex: 1, height: 2, backgroundColor: INK_SURFACES.surfaceHair },
  doneLine: { backgroundColor: TONES.green.tint },
  dot: { width: 10, height: 10, borderRadius: 5, backgroundColor: INK_SURFACES.surfaceHair },
  large: { width: 16, height: 16, borderRadius: 8, backgroundColor: TONES.blue.base },
  doneDot: { backgroundColor: TONES.green.base },
});
