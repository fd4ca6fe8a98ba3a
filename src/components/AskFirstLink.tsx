/*
 * Draws a text link whose press opens a confirmation instead of acting at once. Apart from the
 * link's own props, all others go straight to ConfirmDialog; only its visibility is kept here.
 */
import { type ComponentProps, useState } from 'react';
import { Keyboard } from 'react-native';
import { ConfirmDialog } from './ConfirmDialog';
import { TextLink } from './TextLink';

type Question = Omit<ComponentProps<typeof ConfirmDialog>, 'visible' | 'onClose' | 'destructive'>;

/** Gives up what the worker has written, once he has said so twice. */
export function AskFirstLink({
  link,
  ...question
}: Question & { link: Omit<ComponentProps<typeof TextLink>, 'onPress'> }) {
  const [isAsking, setAsking] = useState(false);
  const ask = () => {
    // Puts the keyboard away first, so that it is not up together with the question.
    Keyboard.dismiss();
    setAsking(true);
  };
  return (
    <>
      <TextLink {...link} onPress={ask} />
      <ConfirmDialog destructive {...question} onClose={() => setAsking(false)} visible={isAsking} />
    </>
  );
}
