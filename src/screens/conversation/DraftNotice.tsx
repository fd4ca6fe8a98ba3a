/*
 * Tells the worker how his unsent text stands: a trouble with the draft if there is one, otherwise
 * that it is saved on the phone, and nothing for an empty draft. After an error it offers a retry,
 * and after a failed read also a deletion that has to be confirmed.
 */
import { View } from 'react-native';
import { AskFirstLink } from '@/components/AskFirstLink';
import { draftTrouble } from '@/components/draftWords';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { TONES } from '@/theme/ink';
import type { Conversation } from './useConversation';

export function DraftNotice({ draft }: Pick<Conversation, 'draft'>) {
  const { copy } = useMobileCopy();
  const { error, editor } = draft;
  // Trouble wins over the saved notice, even when there is text. With neither, an empty or absent
  // text leaves a falsy value and the component draws nothing.
  const notice = draftTrouble(draft) ?? (draft.value?.text && 'Ciornă salvată pe telefon · netrimisă');
  if (!notice) return null;
  return (
    <View>
      <FontScaleText accessibilityLiveRegion="polite" style={[type.small, error && { color: TONES.red.base }]}>
        {copy(notice)}
      </FontScaleText>
      {error && (
        <View style={layout.row}>
          <TextLink
            label={copy('Reîncearcă')}
            accessibilityLabel={copy('Reîncearcă salvarea ciornei')}
            onPress={() => void editor.retry()}
          />
          {error === 'read' && (
            <AskFirstLink
              cancelLabel={copy('Păstrează ciorna')}
              confirmLabel={copy('Șterge ciorna')}
              link={{ label: copy('Șterge ciorna'), tone: 'red' }}
              message={copy('Textul netrimis din această conversație va fi șters numai de pe acest telefon.')}
              onConfirm={() => void editor.discard().catch(() => undefined)}
              title={copy('Ștergi ciorna conversației?')}
            />
          )}
        </View>
      )}
    </View>
  );
}
