import { useState } from 'react';
import { Keyboard, View } from 'react-native';
import { ConfirmDialog } from '@/components/ConfirmDialog';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { TONES } from '@/theme/ink';
import { draftNoticeOf } from './conversationRules';
import type { Conversation } from './useConversation';

export function DraftNotice({ draft }: Pick<Conversation, 'draft'>) {
  const { copy } = useMobileCopy();
  const [isAsking, setAsking] = useState(false);
  const { error, editor } = draft;
  const notice = draftNoticeOf(draft);
  if (!notice) return null;
  const ask = () => {
    Keyboard.dismiss();
    setAsking(true);
  };
  return (
    <View>
      <FontScaleText accessibilityLiveRegion="polite" style={[type.small, error && { color: TONES.red.base }]}>
        {notice}
      </FontScaleText>
      {error && (
        <View style={layout.row}>
          <TextLink
            label={copy('Reîncearcă')}
            accessibilityLabel={copy('Reîncearcă salvarea ciornei')}
            onPress={() => void editor.retry()}
          />
          {error === 'read' && <TextLink tone="red" label={copy('Șterge ciorna')} onPress={ask} />}
        </View>
      )}
      <ConfirmDialog
        destructive
        visible={isAsking}
        title={copy('Ștergi ciorna conversației?')}
        message={copy('Textul netrimis din această conversație va fi șters numai de pe acest telefon.')}
        confirmLabel={copy('Șterge ciorna')}
        cancelLabel={copy('Păstrează ciorna')}
        onConfirm={() => void editor.discard().catch(() => undefined)}
        onClose={() => setAsking(false)}
      />
    </View>
  );
}
