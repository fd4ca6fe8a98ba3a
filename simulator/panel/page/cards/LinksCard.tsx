import { useState } from 'react';
import { Card } from '../pieces';
import type { CardProps } from '../readings';

export function LinksCard({ screen, act }: CardProps) {
  const [link, setLink] = useState('kestrane://');
  return (
    <Card title="Links">
      <form
        className="entry"
        onSubmit={(event) => {
          event.preventDefault();
          act(() => screen.openLink(link));
        }}
      >
        <input aria-label="Link" value={link} onChange={({ target }) => setLink(target.value)} />
        <button type="submit">Open the link</button>
      </form>
    </Card>
  );
}
