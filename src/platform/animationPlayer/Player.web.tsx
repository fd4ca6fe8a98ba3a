/*
 * Plays a Lottie animation in the browser by letting lottie-web draw SVG into a React Native view.
 * Colour filters are applied to a copy of the document before loading. A change of source, loop,
 * autoplay or colours builds a new player, while speed and progress act on the existing one.
 */
import lottie, { type AnimationItem } from 'lottie-web/build/player/lottie_light';
import { useEffect, useImperativeHandle, useRef } from 'react';
import { View } from 'react-native';
import type { AnimationDocument, AnimationPlayerProps, ColorFilter } from './animationPlayer.types';

interface Part {
  nm?: string;
  ty?: string | number;
  c?: unknown;
  it?: Part[];
  shapes?: Part[];
}

/**
 * Lottie's type codes for a solid fill and a stroke; gradients are left as they are.
 */
const PAINTS = ['fl', 'st'];

/**
 * Expects "#rrggbb": "#ff8000" gives about [1, 0.5, 0].
 */
const toUnit = (color: string) => [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16) / 255);

function paint(parts: Part[], color: string): void {
  for (const part of parts) {
    if (PAINTS.includes(String(part.ty))) part.c = { a: 0, k: [...toUnit(color), 1] };
    // Groups nest their parts in `it`, so paints at any depth are reached.
    paint(part.it ?? [], color);
  }
}

/** A copy of its own: the player keeps notes in the document that it is given. */
function documentFor(source: AnimationDocument, filters: readonly ColorFilter[]): AnimationDocument {
  const copy = JSON.parse(JSON.stringify(source)) as AnimationDocument;
  for (const layer of copy.layers as Part[]) {
    const filter = filters.find(({ keypath }) => keypath === layer.nm);
    if (filter) paint(layer.shapes ?? [], filter.color);
  }
  return copy;
}

export function AnimationPlayer(props: AnimationPlayerProps) {
  const { source, autoPlay = false, loop = false, speed = 1, progress, colorFilters, style, ref } = props;
  const place = useRef<View>(null);
  const player = useRef<AnimationItem>(null);
  // Lets the player's listeners call the newest callbacks without a reload when only those change.
  const latest = useRef(props);
  useEffect(() => {
    latest.current = props;
  });
  // Compared as text, so an equal filter list in a new array does not rebuild the player.
  const colors = JSON.stringify(colorFilters ?? []);

  useEffect(() => {
    const animation = lottie.loadAnimation({
      container: place.current as unknown as Element,
      renderer: 'svg',
      loop,
      autoplay: autoPlay,
      animationData: documentFor(source, JSON.parse(colors)),
    });
    animation.addEventListener('complete', () => latest.current.onAnimationFinish?.(false));
    animation.addEventListener('loopComplete', () => latest.current.onAnimationLoop?.());
    player.current = animation;
    return () => animation.destroy();
  }, [source, loop, autoPlay, colors]);

  useEffect(() => player.current?.setSpeed(speed), [speed]);
  useEffect(() => {
    // Counts in frames because of `true`: 0.5 of a document from 0 to 60 stops at frame 30.
    if (progress !== undefined) player.current?.goToAndStop(progress * (source.op - source.ip), true);
  }, [progress, source]);

  useImperativeHandle(
    ref,
    () => ({
      play(startFrame = source.ip, endFrame = source.op) {
        player.current?.playSegments([startFrame, endFrame], true);
      },
      pause: () => player.current?.pause(),
      reset: () => player.current?.goToAndStop(0, true),
      resume: () => player.current?.play(),
    }),
    [source],
  );
  return <View ref={place} style={style} />;
}
