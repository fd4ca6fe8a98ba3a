/*
 * Lets a finger write a signature, and shows a stored one again. The pad keeps no strokes: it
 * turns touches into points of the fixed signature space and hands its owner functions that change
 * the list, which comes back as a prop and is drawn. A touch begins a new stroke, movement
 * lengthens the last one, and lifting the finger only reports that drawing has ended. Pad and
 * saved signature share one drawing component and one shape of area, so both look alike.
 */
import { useMemo, useRef } from 'react';
import { type GestureResponderEvent, StyleSheet, View } from 'react-native';
import Svg, { Path } from 'react-native-svg';
import { useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';
import {
  readSignaturePaths,
  SIGNATURE_HEIGHT,
  SIGNATURE_WIDTH,
  type SignatureStroke,
  signaturePath,
} from '@/utils/fingerSignature';
import { Button } from './Button';
import { type } from './pageStyles';
import { FontScaleText } from './text';

interface FingerSignaturePadProps {
  /**
   * Each stroke is a list of points in signature units, not in pixels of the screen, so it does
   * not depend on the size of the pad.
   */
  strokes: readonly SignatureStroke[];
  /** Takes a change instead of its result: fingers are faster than drawings of the screen. */
  onDraw: (change: (strokes: readonly SignatureStroke[]) => readonly SignatureStroke[]) => void;
  onClear: () => void;
  /** Hears whether a finger is on the pad, so that the page around it can hold still. */
  onDrawingChange: (isDrawing: boolean) => void;
  /**
   * The clear button takes the same id with '-clear' at its end, or none when this is absent.
   */
  testID?: string;
}

const within = (value: number, most: number) => Math.min(Math.max(value, 0), most);

export function FingerSignaturePad({ strokes, onDraw, onClear, onDrawingChange, testID }: FingerSignaturePadProps) {
  const { copy } = useMobileCopy();
  // A ref, because a new size needs no new drawing and the touch handlers must read the latest
  // one. It starts at 1 by 1 so that a touch before the first layout does not divide by zero.
  const size = useRef({ width: 1, height: 1 });

  // On a pad 300 wide, a touch at 150 becomes half of SIGNATURE_WIDTH. One at 320, where the
  // finger has slid over the edge, is held at the full width.
  const pointOf = ({ nativeEvent: { locationX, locationY } }: GestureResponderEvent) => ({
    x: within((locationX * SIGNATURE_WIDTH) / size.current.width, SIGNATURE_WIDTH),
    y: within((locationY * SIGNATURE_HEIGHT) / size.current.height, SIGNATURE_HEIGHT),
  });
  // Serves release and termination alike. The pad refuses to give a touch up, but the system can
  // still take it away, and the page would otherwise stay held still.
  const endStroke = () => onDrawingChange(false);

  return (
    <View style={styles.pad}>
      <View style={styles.header}>
        <FontScaleText style={styles.title}>{copy('Semnează cu degetul')}</FontScaleText>
        <Button
          variant="ghost"
          size="sm"
          label={copy('Șterge')}
          onPress={onClear}
          testID={testID && `${testID}-clear`}
        />
      </View>
      <View
        accessible
        accessibilityLabel={copy('Spațiul pentru semnătură')}
        onLayout={({ nativeEvent: { layout } }) => {
          // A side of zero would make the scaling above divide by zero.
          size.current = { width: Math.max(1, layout.width), height: Math.max(1, layout.height) };
        }}
        onStartShouldSetResponder={() => true}
        onMoveShouldSetResponder={() => true}
        onResponderTerminationRequest={() => false}
        onResponderGrant={(event) => {
          // Worked out before onDraw, from the size at the time of the touch, because the owner
          // may run the change later.
          const point = pointOf(event);
          onDrawingChange(true);
          onDraw((drawn) => [...drawn, [point]]);
          // Otherwise Android's own scroll view takes the stroke away.
          return true;
        }}
        onResponderMove={(event) => {
          // Only the last stroke is replaced by a longer copy; the others stay the same objects.
          // If the list was cleared while the finger was down there is no last stroke, and points
          // are dropped until the next touch.
          const point = pointOf(event);
          onDraw((drawn) => drawn.map((stroke, place) => (place === drawn.length - 1 ? [...stroke, point] : stroke)));
        }}
        onResponderRelease={endStroke}
        onResponderTerminate={endStroke}
        style={styles.area}
        testID={testID}
      >
        {/* A line of one point has no length, and would not be drawn. */}
        <Lines paths={strokes.map((stroke) => signaturePath(stroke.length === 1 ? [...stroke, ...stroke] : stroke))} />
        {strokes.length === 0 && (
          <View pointerEvents="none" style={styles.hint}>
            <FontScaleText maxFontSizeMultiplier={1.6} style={styles.hintText}>
              {copy('Semnătura ta')}
            </FontScaleText>
          </View>
        )}
      </View>
    </View>
  );
}

/** Draws a signature document again, or nothing. */
export function SavedSignature({ svg }: { svg: string }) {
  // Both hooks stand before the early return, since hooks must run in the same order at every
  // drawing.
  const { copy } = useMobileCopy();
  // The document is read again only when its text changes, not at every drawing of the page.
  const paths = useMemo(() => readSignaturePaths(svg), [svg]);
  if (paths.length === 0) return null;
  return (
    <View accessible accessibilityRole="image" accessibilityLabel={copy('Semnătura ta')} style={styles.area}>
      <Lines paths={paths} />
    </View>
  );
}

/**
 * The viewBox spans the whole signature space, so paths in signature units fit an area of any
 * size. Touches pass through to the pad beneath: locationX and locationY are measured from the
 * element touched, and would be wrong if a line caught the finger.
 */
function Lines({ paths }: { paths: readonly string[] }) {
  return (
    <View pointerEvents="none" style={StyleSheet.absoluteFill}>
      <Svg width="100%" height="100%" viewBox={`0 0 ${SIGNATURE_WIDTH} ${SIGNATURE_HEIGHT}`}>
        {paths.map((path, place) => (
          <Path
            // biome-ignore lint/suspicious/noArrayIndexKey: lines are only ever added at the end
            key={place}
            d={path}
            fill="none"
            stroke={INK_SURFACES.text}
            strokeWidth={5}
            strokeLinecap="round"
            strokeLinejoin="round"
          />
        ))}
      </Svg>
    </View>
  );
}

const styles = StyleSheet.create({
  pad: { gap: 8 },
  header: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', gap: 12 },
  title: { ...type.heading, flex: 1 },
  area: {
    // The proportions of the space in which signatures are kept: the line then stays under the finger.
    aspectRatio: SIGNATURE_WIDTH / SIGNATURE_HEIGHT,
    borderRadius: 18,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surface,
    overflow: 'hidden',
  },
  hint: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center' },
  hintText: { fontFamily: FONTS.regular, fontSize: 16, lineHeight: 22, color: INK_SURFACES.textFaint },
});
