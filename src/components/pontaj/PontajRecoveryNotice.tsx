/*
 * Lays out an amber icon with a heading, a body text and then a button for each action, in the
 * order given. The first action gets the primary look and the rest the secondary one, so the
 * caller puts the main way forward first.
 */
import { StyleSheet, View } from 'react-native';
import { TONES } from '@/theme/ink';
import { Button } from '../Button';
import { Icon } from '../Icon';
import { layout, type } from '../pageStyles';
import { FontScaleText } from '../text';

export interface RecoveryNoticeAction {
  /**
   * React's key for the button, so it must differ between the actions of one notice.
   */
  key: string;
  label: string;
  onPress(): void;
  /**
   * Handed to the button as isDisabled; the other fields reach it under their own names.
   */
  disabled?: boolean;
  isBusy?: boolean;
}

/** Why automatic attendance does not run, and what the worker can do. All texts come looked up already. */
export function PontajRecoveryNotice(props: { title: string; body: string; actions: readonly RecoveryNoticeAction[] }) {
  return (
    <View style={styles.column}>
      <View style={layout.row}>
        <Icon name="information-circle-outline" size={24} color={TONES.amber.base} />
        <FontScaleText accessibilityRole="header" style={[type.heading, layout.grow]}>
          {props.title}
        </FontScaleText>
      </View>
      <FontScaleText style={[type.muted, styles.body]}>{props.body}</FontScaleText>
      {props.actions.map(({ key, disabled, ...action }, place) => (
        <Button key={key} {...action} isDisabled={disabled} variant={place === 0 ? 'primary' : 'secondary'} />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({ column: { gap: 10 }, body: { marginBottom: 6 } });
