import type { AttendanceCoreNativeModule } from '@/platform/attendanceCore/attendanceCore.types';
import type { Surroundings } from './surroundings';

/** How one member of the module misbehaves, to see what the application makes of it. */
export type Misbehaviour =
  /** An older core that does not have it. Seen by an application that starts afterwards. */
  | { absent: true }
  | { delayMs: number }
  /** Answers this and does nothing. */
  | { answers: unknown }
  /** Does its work and never answers. */
  | { silent: true }
  | { fails: string; afterItsWork?: boolean };

type Member = (...args: unknown[]) => unknown;
export type Misbehaviours = Partial<Record<keyof AttendanceCoreNativeModule, Misbehaviour>>;

/** The module as the application gets it: nothing that it changes in an answer reaches the core. */
export function withMisbehaviours(
  members: AttendanceCoreNativeModule,
  current: () => Misbehaviours,
  clock: Surroundings['clock'],
): AttendanceCoreNativeModule {
  const offered = Object.entries(members).filter(([name]) => {
    const misbehaviour = current()[name as keyof AttendanceCoreNativeModule];
    return !(misbehaviour && 'absent' in misbehaviour);
  });
  const wrapped = offered.map(([name, member]) => {
    if (typeof member !== 'function') return [name, member];
    const call = (...args: unknown[]) => {
      const misbehaviour = current()[name as keyof AttendanceCoreNativeModule];
      return misbehaviour ? misbehave(misbehaviour, member as Member, args, clock) : (member as Member)(...args);
    };
    return [name, call];
  });
  return Object.fromEntries(wrapped) as AttendanceCoreNativeModule;
}

function misbehave(misbehaviour: Misbehaviour, member: Member, args: unknown[], clock: Surroundings['clock']): unknown {
  if ('answers' in misbehaviour) return Promise.resolve(misbehaviour.answers);
  if ('fails' in misbehaviour && !misbehaviour.afterItsWork) return Promise.reject(new Error(misbehaviour.fails));
  const answer = member(...args);
  if ('fails' in misbehaviour) return Promise.resolve(answer).then(() => Promise.reject(new Error(misbehaviour.fails)));
  if ('silent' in misbehaviour) return new Promise(() => undefined);
  if ('delayMs' in misbehaviour) {
    return new Promise((resolve) => clock.setTimeout(() => resolve(answer), misbehaviour.delayMs));
  }
  return answer;
}
