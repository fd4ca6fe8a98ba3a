import { useId } from 'react';
import { Defs, LinearGradient, Stop } from 'react-native-svg';

/** An id for a gradient that no other drawing on the page has, in characters that `url(#…)` takes. */
export function useGradientId(): string {
  return `gradient${useId().replace(/\W/g, '')}`;
}

/** Colours spread evenly from the first corner to the second, unless their places are given. */
export function LinearBlend({
  id,
  colors,
  places,
  to = { x: 1, y: 0 },
}: {
  id: string;
  colors: readonly string[];
  places?: readonly number[];
  to?: { x: number; y: number };
}) {
  return (
    <Defs>
      <LinearGradient id={id} x1={0} y1={0} x2={to.x} y2={to.y}>
        {colors.map((color, index) => {
          const place = places?.[index] ?? index / (colors.length - 1);
          return <Stop key={place} offset={place} stopColor={color} />;
        })}
      </LinearGradient>
    </Defs>
  );
}
