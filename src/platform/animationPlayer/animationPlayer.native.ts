export type * from './animationPlayer.types';
export { AnimationPlayer } from './Player.native';
