import { useLocalSearchParams } from 'expo-router';
import { oneParam } from '../../routeParams';

/** Names the turn in which a refused entry came back into this form of the page: each time the worker is led there. */
export function useReopened(form: string): string | undefined {
  const { form: reopened, turn } = useLocalSearchParams();
  return reopened === form ? oneParam(turn) : undefined;
}
