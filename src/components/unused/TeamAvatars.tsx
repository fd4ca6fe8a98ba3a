/*
 * Draws a row of overlapping round avatars with a head count beside it, or a pictogram with a text
 * when the list is empty. The hook for the industry supplies that pictogram and the words, while
 * the list of workers decides the order, how many circles are drawn and whether a "+n" circle
 * follows. The row fades in as a whole and shrinks a little under the finger; each avatar also
 * springs in by itself, later the further along it stands. Circles and letters are derived from
 * one size, so a change of size carries through the row.
 */
import { useEffect } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import { useNiche } from '@/hooks/niche';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { hapticService } from '@/services/feedback';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { shadow } from '@/theme/shadow';
import { decorative } from '../Icon';
import { settle, useAnimatedValue, usePressScale } from '../motion';
import { Pressable } from '../Pressable';
import { FontScaleText } from '../text';

interface Worker {
  id: string;
  name: string;
}

interface TeamAvatarsProps {
  workers: readonly Worker[];
  /** Stands first, in another colour. */
  currentWorkerId?: string;
  maxVisible?: number;
  size?: number;
  onPress?: () => void;
  /** Milliseconds before the row fades in. */
  delay?: number;
}

const faint = withOpacity(INK_SURFACES.text, 0.08);
const half = withOpacity(INK_SURFACES.text, 0.5);
/**
 * Lives outside the component, so the fade effect can use it without naming it as a dependency.
 */
const gentle = { damping: 15 };

/** Who is on the site, in the words of the worker's industry. */
export function TeamAvatars({
  workers,
  currentWorkerId,
  maxVisible = 5,
  size = 40,
  onPress,
  delay = 0,
}: TeamAvatarsProps) {
  // Here `worker` holds the industry's words for a worker, singular and plural; in SingleAvatar
  // the same name means a person.
  const { niche, emptyStateText, worker } = useNiche();
  const reducedMotion = useReducedMotion();
  const opacity = useAnimatedValue(0);
  // The animated scale goes into the row's transform, and what is left in `press` are the handlers
  // that drive it.
  const { scale, ...press } = usePressScale(0.98, gentle, gentle);
  // The hooks stand above the return for an empty list, because React needs the same hooks in the
  // same order on every render.
  useEffect(() => settle([[opacity, 1, gentle]], { delay, reducedMotion }), [delay, reducedMotion, opacity]);

  // An empty list gets a plain row: it takes no press and no fade.
  if (workers.length === 0) {
    return (
      <View style={styles.row}>
        <View {...decorative} style={[circle(size), styles.centre, { backgroundColor: faint }]}>
          <FontScaleText allowFontScaling={false} style={styles.pictogram}>
            {niche.icon}
          </FontScaleText>
        </View>
        <FontScaleText style={styles.count}>{emptyStateText}</FontScaleText>
      </View>
    );
  }

  // Without a currentWorkerId this matches nobody, and the order stays as given.
  const isMe = ({ id }: Worker) => id === currentWorkerId;
  // Two filters build a new array, so the caller's list is not reordered: a, b, c with c as the
  // current worker becomes c, a, b.
  const inOrder = [...workers.filter(isMe), ...workers.filter((other) => !isMe(other))];
  // Eight workers with maxVisible 5 give "+3", drawn as a sixth circle. With five or fewer this is
  // zero or negative, which is why it is compared with 0 before use.
  const hidden = workers.length - maxVisible;
  const noun = workers.length === 1 ? worker.singularLower : worker.plural.toLowerCase();
  return (
    <Animated.View style={{ opacity, transform: [{ scale }] }}>
      <Pressable
        accessibilityRole={onPress && 'button'}
        onPress={onPress}
        onPressIn={() => {
          // The haptic call is not awaited, so the press animation does not depend on it.
          press.onPressIn();
          void hapticService.light();
        }}
        onPressOut={press.onPressOut}
        style={styles.row}
      >
        <View {...decorative} style={styles.avatars}>
          {inOrder.slice(0, maxVisible).map((person, place) => (
            <SingleAvatar key={person.id} worker={person} index={place} size={size} isMe={isMe(person)} />
          ))}
          {hidden > 0 && (
            <View style={[circle(size), styles.ringed, { marginLeft: -0.3 * size }]}>
              <Disc size={size} color={faint} textColor={half} text={`+${hidden}`} />
            </View>
          )}
        </View>
        <FontScaleText style={styles.count}>{`${workers.length} ${noun}`}</FontScaleText>
      </Pressable>
    </Animated.View>
  );
}

interface SingleAvatarProps {
  worker: Worker;
  /**
   * Place in the row; it sets the delay, the overlap and which avatar lies on top.
   */
  index: number;
  size: number;
  isMe: boolean;
}

function SingleAvatar({ worker, index, size, isMe }: SingleAvatarProps) {
  const reducedMotion = useReducedMotion();
  const scale = useAnimatedValue(0);
  const offset = useAnimatedValue(10);
  // Both springs of an avatar share one delay of 60 ms per place, so the third one (index 2)
  // starts after 120 ms. It grows from nothing while moving up by 10.
  useEffect(() => {
    settle(
      [
        [scale, 1, { damping: 12, stiffness: 200 }],
        [offset, 0, { damping: 14, stiffness: 180 }],
      ],
      { delay: index * 60, reducedMotion },
    );
  }, [index, reducedMotion, scale, offset]);

  // At size 40 each avatar but the first slides 12 under its neighbour. The falling zIndex keeps
  // the earlier one on top, against the usual order in which later siblings cover earlier ones.
  const overlap = index > 0 ? -0.3 * size : 0;
  return (
    <Animated.View
      style={[
        circle(size),
        styles.ringed,
        styles.lifted,
        { marginLeft: overlap, zIndex: 10 - index, transform: [{ scale }, { translateY: offset }] },
      ]}
    >
      <Disc
        size={size}
        color={isMe ? TONES.amber.base : INK_SURFACES.surfaceRaised}
        textColor={isMe ? INK_SURFACES.pageBg : INK_SURFACES.text}
        text={avatarInitials(worker.name)}
      />
      <View style={[circle(size * 0.28), styles.presence]} />
    </Animated.View>
  );
}

/**
 * Four less than the circle around it, which leaves room for the 2 wide border on both sides: 36
 * within 40. The letters ignore the system font scale, as the disc does not grow with them.
 */
function Disc({ size, color, textColor, text }: { size: number; color: string; textColor: string; text: string }) {
  return (
    <View style={[circle(size - 4), styles.centre, { backgroundColor: color }]}>
      <FontScaleText allowFontScaling={false} style={[styles.initials, { fontSize: size * 0.35, color: textColor }]}>
        {text}
      </FontScaleText>
    </View>
  );
}

/** Of a single word the first two letters, so that a row of such names can be told apart. */
export function avatarInitials(name: string): string {
  // Dropping empty parts makes double spaces harmless. A blank name yields no words at all, hence
  // the default for the first.
  const [first = '', second] = name.split(' ').filter(Boolean);
  // Only the first two words count: "Ion Dan Șerban" becomes "ID", "gheorghe" becomes "GH", and a
  // blank name an empty string.
  return (second ? first.charAt(0) + second.charAt(0) : first.slice(0, 2)).toUpperCase();
}

/**
 * Constants such as this one and the styles may stand below the components, since they are read
 * only when a component renders, after the module has loaded.
 */
const circle = (size: number) => ({ width: size, height: size, borderRadius: size / 2 });

export default TeamAvatars;

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: 12, minHeight: 48 },
  avatars: { flexDirection: 'row' },
  centre: { alignItems: 'center', justifyContent: 'center' },
  ringed: {
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 2,
    borderColor: INK_SURFACES.text,
    backgroundColor: INK_SURFACES.surface,
  },
  lifted: shadow(GN_ACCENTS.ink, 2, 0.1, 4, 3),
  presence: {
    position: 'absolute',
    right: -2,
    bottom: -2,
    borderWidth: 2,
    borderColor: INK_SURFACES.text,
    backgroundColor: TONES.amber.base,
  },
  initials: { fontFamily: FONTS.regular, fontWeight: '700' },
  pictogram: { fontSize: 20 },
  count: { flexShrink: 1, fontFamily: FONTS.medium, fontWeight: '500', fontSize: 13, color: half },
});
