import { withTimeLimit } from '@/utils/timeLimit';
import type { LocationPort } from './location.types';

const LIMIT_MS = 10_000;

/** A phone that does not see the sky may never find its place, and a worker who checks in would wait with it. */
export const answeringLocation = (port: LocationPort): LocationPort => ({
  ...port,
  current: ({ accuracy, limitMs = LIMIT_MS } = {}) => withTimeLimit(port.current({ accuracy }), limitMs, 'GPS timeout'),
});
