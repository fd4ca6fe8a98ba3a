/*
 * Offers a worker the note, the hours and the photos that did not go out with a task, and brings
 * them to the conversation with the office. On a press the photos are sent first, one after
 * another, then the text is added to the office draft, and only then is the report cleared and the
 * conversation opened. The words stay a draft there: nothing here sends them.
 */
import { router } from 'expo-router';
import { View } from 'react-native';
import { files } from '#platform/files';
import { Button } from '@/components/Button';
import { PhotoTile } from '@/components/fieldWork/PhotoTile';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { isUnseen } from '@/services/fieldWork/tasks/lucrarePhoto';
import { PHOTO_GONE } from '@/services/foundation/captures';
import { OFFICE_THREAD_ID } from '@/services/mobileAgent/conversationMessages';
import {
  conversationDraftService,
  emptyConversationDraft,
  threadConversationKey,
} from '@/services/mobileAgent/conversations/draftStore';
import { type CompleteSessionOwner, isCompleteOwner } from '@/store/authStore';
import { officeTime } from '@/utils/time';
import { sendTakenPhoto } from '../../conversation/capture';
import type { SubjectDetail } from './useSubjectDetail';
import type { TaskActions } from './useTaskActions';

/**
 * Appends to the words already in the draft instead of replacing them: stored 'A' and new 'B' give
 * 'A' and 'B' on two lines. Empty parts are filtered out, so an empty draft does not leave a blank
 * first line. The context is carried over as well; the other fields start from an empty draft.
 */
async function addToOfficeDraft({ companyId, workerId }: CompleteSessionOwner, text: string): Promise<void> {
  const scope = { companyId, workerId, conversationKey: threadConversationKey(OFFICE_THREAD_ID) };
  await conversationDraftService.change(scope, (stored) => ({
    ...emptyConversationDraft(),
    text: [stored.text, text].filter(Boolean).join('\n'),
    context: stored.context,
  }));
}

/** What he had written and photographed of a task that the office has cancelled since, or given to somebody else. */
export function UnsentReport({ detail, task }: { detail: SubjectDetail; task: TaskActions }) {
  const { copy } = useMobileCopy();
  const { session, snapshot, complain, run } = detail;
  // Is false when no hours were typed, and the filter on the next step then leaves it out of the
  // text.
  const typedHours = task.hours.isTyped && `${copy('Ore la lucrarea asta')}: ${task.hours.text}`;
  const written = [task.note.trim(), typedHours].filter(Boolean).join('\n');
  const photos = task.photos.photos.filter(isUnseen);
  // Without words or photos there is nothing to bring along. The owner check also narrows the
  // session, so the steps below can use its company and worker.
  if (!(written || photos.length > 0) || !isCompleteOwner(session)) return null;

  const bringToOffice = async () => {
    const target = { worker: session, destination: { threadId: OFFICE_THREAD_ID } };
    // Photos go in order and one at a time. One without a time of its own gets the present office
    // time.
    for (const { uri, takenAt: capturedAt = officeTime.now() } of photos) {
      // A missing file stops everything before the text is touched. Photos handled earlier in the
      // loop have already been removed from the report, so another press goes on with the
      // remaining ones.
      if (!(await files.exists(uri))) return complain(PHOTO_GONE);
      const isStored = await sendTakenPhoto(target, uri, { capturedAt });
      if (!isStored && session.token() === null) return;
      task.photos.remove(uri);
    }
    // Puts the task's title above the words, as in 'Title:' followed by the note. If the payload
    // has no title as text, this is false and the filter drops it.
    const title = typeof snapshot?.payload.title === 'string' && `${snapshot.payload.title}:`;
    try {
      await addToOfficeDraft(session, [title, written].filter(Boolean).join('\n'));
    } catch {
      return complain('Acțiunea nu a putut fi salvată pe telefon. Verifică spațiul liber și sesiunea.');
    }
    // Must come after the draft has been stored. When storing fails, the return above leaves the
    // note and the hours in place for another try.
    task.clearReport();
    router.push({ pathname: '/conversatie', params: { view: 'office' } });
  };
  return (
    <View style={[layout.card, { gap: 12 }]}>
      <CopyText style={type.warning}>Ce ai pregătit aici nu a ajuns la birou.</CopyText>
      {!!written && <FontScaleText style={type.body}>{written}</FontScaleText>}
      {photos.length > 0 && (
        <View style={fieldLayout.pair}>
          {photos.map(({ uri }, place) => (
            <PhotoTile key={uri} uri={uri} place={place} onRemove={() => task.photos.remove(uri)} />
          ))}
        </View>
      )}
      <Button icon="chatbubble-outline" label={copy('Scrie-i biroului')} onPress={() => run(bringToOffice)} />
    </View>
  );
}
