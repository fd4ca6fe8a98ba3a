import { Circle, type CircleProps } from 'react-native-svg';

/** For the drawing around an arc, which otherwise begins at three o'clock. */
export const fromTheTop = { transform: [{ rotate: '-90deg' }] } as const;

interface ArcProps extends Omit<CircleProps, 'cx' | 'cy' | 'r' | 'fill'> {
  centre: number;
  radius: number;
  /** Of the full circle, from 0 to 1. */
  part: number;
}

export function Arc({ centre, radius, part, ...stroke }: ArcProps) {
  const length = 2 * Math.PI * radius;
  // Its round ends would leave a dot where nothing is to be seen.
  if (part <= 0) return null;
  return (
    <Circle
      cx={centre}
      cy={centre}
      r={radius}
      fill="none"
      strokeLinecap="round"
      strokeDasharray={[length]}
      strokeDashoffset={length * (1 - part)}
      {...stroke}
    />
  );
}
