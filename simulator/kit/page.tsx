import { createRoot } from 'react-dom/client';
import { connectToPhone } from '@/platform/web/connect';
import { enlargeTexts } from './textSize';

async function show(): Promise<void> {
  const textSize = Number(new URLSearchParams(location.search).get('text') ?? 1);
  if (textSize !== 1) enlargeTexts(textSize);
  await connectToPhone(`ws://${location.host}/phone`);
  // The pieces reach for the phone as soon as they are loaded.
  const { Kit } = await import('./Kit');
  createRoot(document.getElementById('root')!).render(<Kit />);
}

void show();
