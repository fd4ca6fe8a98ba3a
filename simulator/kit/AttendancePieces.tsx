/*
 * Renders the section with hold buttons, progress rings, a small chart and error panels, nearly
 * all of them fed fixed sample values. Only the first hold button changes anything: a completed
 * hold raises the counter, and the quiet line below it shows the new number. The remaining
 * callbacks do nothing.
 */
import { useState } from 'react';
import { HoldButton } from '@/components/HoldButton';
import { ErrorState, GPSOffError, OutsideGeofenceError } from '@/components/unused/ErrorState';
import { MiniChart } from '@/components/unused/MiniChart';
import { RadialProgress } from '@/components/unused/RadialProgress';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { Line, row, Section } from './Section';

/**
 * The relative position anchors any absolutely placed child to this box, and the hidden overflow
 * cuts it off at the rounded corners. The const assertion keeps 'relative' and 'hidden' as
 * literals, which the style type asks for.
 */
const panel = { position: 'relative', borderRadius: 24, background: INK_SURFACES.surface, overflow: 'hidden' } as const;

export function AttendancePieces() {
  // Raised through an updater function, so two completions before the next render still add two.
  const [ended, setEnded] = useState(0);
  // The hook tells whether motion is reduced while the button asks whether it is allowed, hence
  // the negation.
  const motionEnabled = !useReducedMotion();
  const nothing = () => undefined;
  return (
    <Section id="attendance" title="Pontaj">
      <HoldButton
        label="ȚINE APĂSAT PENTRU STOP"
        motionEnabled={motionEnabled}
        onComplete={() => setEnded((times) => times + 1)}
        testID="check-out-hold-btn"
        variant="danger"
      />
      <Line quiet says={`Ture încheiate: ${ended}`} />
      <HoldButton disabled label="O CLIPĂ…" onComplete={nothing} />
      <HoldButton isLoading label="O CLIPĂ…" onComplete={nothing} variant="success" />
      <div style={row}>
        <RadialProgress isWorking size={120} strokeWidth={10} progress={0.62}>
          <Line says="5 h" />
        </RadialProgress>
        <RadialProgress size={80} strokeWidth={8} progress={0.3} color={TONES.green.base} />
        <RadialProgress size={80} strokeWidth={8} progress={0} />
      </div>
      <div style={{ ...panel, padding: '20px 20px 60px' }}>
        <Line says="Orele săptămânii" />
        <MiniChart color={TONES.blue.base} data={[6, 8, 7.5, 9, 4, 0, 0]} height={60} />
      </div>
      <div style={panel}>
        <GPSOffError onRetry={nothing} />
      </div>
      <div style={panel}>
        <OutsideGeofenceError distanceFromGeofence={120} onManualFallback={nothing} />
      </div>
      <ErrorState compact type="gps_permission" onRetry={nothing} />
      <ErrorState compact type="network_error" onRetry={nothing} />
    </Section>
  );
}
