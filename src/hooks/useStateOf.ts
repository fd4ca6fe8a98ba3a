import { useState } from 'react';

/** State that belongs to one subject, such as the signature under a text: it begins anew with another. */
export function useStateOf<T>(subject: string, initial: T) {
  const [value, setValue] = useState(initial);
  const [heldFor, setHeldFor] = useState(subject);
  if (heldFor !== subject) {
    setHeldFor(subject);
    setValue(initial);
  }
  return [value, setValue] as const;
}
