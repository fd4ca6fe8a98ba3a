import { useMemo } from 'react';
import { useOpenDraft } from '@/hooks/useOpenDraft';
import { LeaveDraftEditor } from '@/services/submissions/leaveDraftEditor';

export const useLeaveDraft = (companyId: string | null, workerId: string | null) =>
  useOpenDraft(useMemo(() => new LeaveDraftEditor({ companyId, workerId }), [companyId, workerId]));
