/*
 * Shows tasks as cards that slide in from the right, and a list that limits how many are shown and
 * counts the rest. The list turns each position into a delay and binds the task's id into the
 * handlers, so a card knows nothing of ids. In a card, one effect runs the entrance and, for
 * urgent tasks, a single pulse of the dot, while pressing drives a separate scale.
 */
import { useEffect } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useMobileCopy } from '@/i18n';
import { hapticService } from '@/services/feedback';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { shadow } from '@/theme/shadow';
import { move, settle, useAnimatedValue, usePressScale } from '../motion';
import { Pressable } from '../Pressable';
import { FontScaleText } from '../text';

interface Task {
  title: string;
  /**
   * Displayed exactly as given, without parsing or formatting; an empty text hides the label.
   */
  dueTime?: string;
  /** "urgent" and "high" stand out. */
  priority?: string;
  category?: string;
  isCompleted?: boolean;
}

interface TaskCardProps extends Task {
  onPress?: () => void;
  /** For a gesture that the card does not have yet. */
  onComplete?: () => void;
  /** Milliseconds before it comes in. */
  delay?: number;
}

const half = withOpacity(INK_SURFACES.text, 0.5);

/**
 * Other priorities, including the default "medium", are not found here, and the card then falls
 * back to the text colour at 30 percent.
 */
const dots = new Map([
  ['urgent', INK_SURFACES.surfaceRaised],
  ['high', TONES.amber.base],
]);

export function TaskCard({
  title,
  dueTime,
  priority = 'medium',
  category,
  isCompleted = false,
  onPress,
  delay = 0,
}: TaskCardProps) {
  useMobileCopy();
  const reducedMotion = useReducedMotion();
  // Pressing in is timed at 100 ms, while letting go is a spring, so its length follows from
  // damping and stiffness.
  const { scale, ...press } = usePressScale(0.98, { duration: 100 }, { damping: 15, stiffness: 200 });
  // Starts 40 to the right of its place; the effect below brings it to 0.
  const offset = useAnimatedValue(40);
  const opacity = useAnimatedValue(0);
  const pulse = useAnimatedValue(1);

  // Runs on mounting and again when the delay, priority or motion setting changes. The offset is a
  // spring and the fade is timed, and both wait for the same delay.
  useEffect(() => {
    settle(
      [
        [offset, 0, { damping: 18, stiffness: 100 }],
        [opacity, 1, { duration: 300 }],
      ],
      { delay, reducedMotion },
    );
    // Without a pulse there is nothing to stop, so this path returns no cleanup. Reduced motion
    // leaves the dot at scale 1.
    if (priority !== 'urgent' || reducedMotion) return;
    // The pulse waits 200 ms longer than the card: the third card of a list has a delay of 160 and
    // starts pulsing after 360. It swells to 1.2, returns to 1 and does not repeat.
    const beat = Animated.sequence([
      Animated.delay(delay + 200),
      move(pulse, 1.2, { damping: 4, stiffness: 200 }),
      move(pulse, 1, { damping: 8 }),
    ]);
    beat.start();
    // Stops the sequence on unmounting or before the effect runs again, so that an old one does
    // not go on driving `pulse` beside the new one.
    return () => beat.stop();
  }, [delay, priority, reducedMotion, offset, opacity, pulse]);

  // The `!!` before category and due time turns an empty string into false; otherwise the bare
  // string would land in a View, and React Native allows text only inside a text component.
  return (
    <Animated.View style={{ opacity, transform: [{ translateX: offset }, { scale }] }}>
      <Pressable
        accessibilityRole={onPress && 'button'}
        onPress={onPress}
        onPressIn={() => {
          press.onPressIn();
          void hapticService.light();
        }}
        onPressOut={press.onPressOut}
        style={[styles.card, isCompleted && styles.completed]}
      >
        <Animated.View
          style={[
            styles.dot,
            {
              backgroundColor: dots.get(priority) ?? withOpacity(INK_SURFACES.text, 0.3),
              transform: [{ scale: pulse }],
            },
          ]}
        />
        <View style={styles.texts}>
          <FontScaleText numberOfLines={1} style={[styles.title, isCompleted && styles.completedTitle]}>
            {title}
          </FontScaleText>
          {!!category && (
            <FontScaleText numberOfLines={1} style={styles.category}>
              {category}
            </FontScaleText>
          )}
        </View>
        {!!dueTime && (
          <View style={styles.due}>
            <FontScaleText style={styles.dueTime}>{dueTime}</FontScaleText>
          </View>
        )}
        {isCompleted && (
          <View style={styles.check}>
            <FontScaleText allowFontScaling={false} style={styles.checkMark}>
              ✓
            </FontScaleText>
          </View>
        )}
      </Pressable>
    </Animated.View>
  );
}

interface TaskListProps {
  /**
   * The id has to be unique within the list, as it is the React key and what the handlers report.
   */
  tasks: readonly (Task & { id: string })[];
  onTaskPress?: (id: string) => void;
  onTaskComplete?: (id: string) => void;
  maxVisible?: number;
}

/** The first tasks, one coming in after another, and how many more there are. */
export function TaskList({ tasks, onTaskPress, onTaskComplete, maxVisible = 3 }: TaskListProps) {
  const { copy } = useMobileCopy();
  // With 5 tasks and a limit of 3 this is 2, shown as "+2". With fewer tasks than the limit it is
  // zero or negative, and the line is left out.
  const hidden = tasks.length - maxVisible;
  // The id is split off before the spread, so it is not passed to the card. Delays run 0, 80, 160
  // ms. A missing handler stays undefined instead of becoming an empty function, so the card does
  // not claim to be a button.
  return (
    <View>
      {tasks.slice(0, maxVisible).map(({ id, ...task }, place) => (
        <TaskCard
          key={id}
          {...task}
          delay={place * 80}
          onPress={onTaskPress && (() => onTaskPress(id))}
          onComplete={onTaskComplete && (() => onTaskComplete(id))}
        />
      ))}
      {hidden > 0 && <FontScaleText style={styles.more}>{`+${hidden} ${copy('alte lucrări')}`}</FontScaleText>}
    </View>
  );
}

export default TaskCard;

/**
 * `completed` dims the inner Pressable and not the animated wrapper, whose opacity belongs to the
 * entrance. The two multiply, so a finished task still fades in and ends at 0.6.
 */
const styles = StyleSheet.create({
  card: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    minHeight: 56,
    paddingHorizontal: 16,
    paddingVertical: 12,
    borderRadius: 16,
    backgroundColor: INK_SURFACES.surface,
    marginBottom: 10,
    ...shadow(GN_ACCENTS.ink, 2, 0.04, 8, 2),
  },
  completed: { opacity: 0.6 },
  dot: { width: 10, height: 10, borderRadius: 5 },
  texts: { flex: 1, gap: 2 },
  title: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 14, color: INK_SURFACES.text },
  completedTitle: { textDecorationLine: 'line-through', color: half },
  category: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 11, color: half },
  due: {
    paddingHorizontal: 8,
    paddingVertical: 4,
    borderRadius: 8,
    backgroundColor: withOpacity(INK_SURFACES.text, 0.08),
  },
  dueTime: {
    fontFamily: FONTS.bold,
    fontWeight: '700',
    fontSize: 12,
    fontVariant: ['tabular-nums'],
    color: INK_SURFACES.text,
  },
  check: {
    width: 24,
    height: 24,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 12,
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
  checkMark: { fontFamily: FONTS.bold, fontWeight: '700', fontSize: 14, color: INK_SURFACES.text },
  more: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 13, color: half, textAlign: 'center' },
});
