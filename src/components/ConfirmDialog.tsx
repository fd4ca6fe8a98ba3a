import type { ReactNode } from 'react';
import { useMobileCopy } from '@/i18n';
import { Button } from './Button';
import { DialogWindow } from './DialogWindow';

interface ConfirmDialogProps {
  visible: boolean;
  title: string;
  message?: string;
  confirmLabel: string;
  cancelLabel?: string;
  /** The confirmed action loses or ends something. */
  destructive?: boolean;
  /** An editor or a sheet lies open below. The dialog lies above them either way. */
  withinNativeModal?: boolean;
  onConfirm: () => void;
  onClose: () => void;
  /** What else he can do before he answers. */
  children?: ReactNode;
}

/** A yes-or-no question. */
export function ConfirmDialog({
  visible,
  title,
  message,
  confirmLabel,
  cancelLabel,
  destructive = false,
  onConfirm,
  onClose,
  children,
}: ConfirmDialogProps) {
  const { copy } = useMobileCopy();
  if (!visible) return null;
  return (
    <DialogWindow title={title} message={message} onClose={onClose}>
      {children}
      <Button variant="ghost" label={cancelLabel ?? copy('Anulează')} onPress={onClose} />
      <Button
        variant={destructive ? 'danger' : 'primary'}
        label={confirmLabel}
        onPress={() => {
          onClose();
          onConfirm();
        }}
      />
    </DialogWindow>
  );
}

export default ConfirmDialog;
