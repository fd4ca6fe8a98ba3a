/*
 * Turns the route's parameters into a conversation address and draws that conversation: header,
 * messages, notices, composer, and an opened photo on top. The screen stands inside the signed-in
 * wrapper, and one call of useConversation supplies both the state and the actions that its
 * children receive as props.
 */
import { useLocalSearchParams } from 'expo-router';
import { KeyboardAvoidingView, StatusBar, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AlertText, chatLayout } from '@/components/conversations/pieces';
import { InkGlow } from '@/components/InkGlow';
import { layout } from '@/components/pageStyles';
import { SignedInRoute } from '@/components/SignedInRoute';
import { GN_ACCENTS } from '@/theme/ink';
import { Composer } from './Composer';
import { ConversationHeader } from './ConversationHeader';
import { type ConversationAddress, readAddress } from './conversationRules';
import { DraftNotice } from './DraftNotice';
import { MessageList } from './MessageList';
import { PhotoViewer } from './PhotoViewer';
import { useConversation } from './useConversation';

export function ConversationRoute() {
  // The address is a new object at each render, so the key is the request's JSON text: going from
  // thread 'a' to thread 'b' mounts a fresh screen and no hook state is carried over. The context
  // title is not part of the request, so a change of title alone keeps the screen mounted.
  const address = readAddress(useLocalSearchParams());
  return (
    <SignedInRoute>
      <ConversatieScreen key={JSON.stringify(address.request)} address={address} />
    </SignedInRoute>
  );
}

function ConversatieScreen({ address }: { address: ConversationAddress }) {
  const { top, bottom } = useSafeAreaInsets();
  const conversation = useConversation(address);
  // The list gets its props by name, unlike the header and the composer: it is memoized, and
  // spreading the whole conversation would hand it the draft as well.
  const { view, error, viewer, photoUri } = conversation;
  return (
    <KeyboardAvoidingView behavior="padding" style={[layout.page, { paddingTop: top }]} testID="conversation-screen">
      <StatusBar barStyle="light-content" />
      <View pointerEvents="none" style={styles.glow}>
        <InkGlow color={GN_ACCENTS.steel} intensity={0.1} />
      </View>
      <ConversationHeader {...conversation} />
      <MessageList
        end={conversation.end}
        isLoadingOlder={conversation.isLoadingOlder}
        onLoadOlder={conversation.loadOlder}
        onOpenMedia={viewer.open}
        onRetry={conversation.retry}
        openingId={conversation.openingId}
        state={conversation.state}
        view={view}
      />
      <View style={[chatLayout.composer, { paddingBottom: bottom + 8 }]}>
        {view?.enabled === false && (
          <AlertText>Trimiterea este oprită temporar. Mesajele deja salvate rămân pe telefon.</AlertText>
        )}
        {error && <AlertText isError>{error}</AlertText>}
        {conversation.hasDraft && <DraftNotice draft={conversation.draft} />}
        <Composer {...conversation} />
      </View>
      {photoUri && <PhotoViewer uri={photoUri} onClose={viewer.closePhoto} />}
    </KeyboardAvoidingView>
  );
}

const styles = StyleSheet.create({ glow: { position: 'absolute', top: 0, left: 0, right: 0, height: 180 } });
