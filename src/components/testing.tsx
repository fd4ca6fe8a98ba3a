import Ionicons from '@expo/vector-icons/Ionicons';
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react-native';
import type { ReactElement, ReactNode } from 'react';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';

const METRICS = { frame: { x: 0, y: 0, width: 390, height: 800 }, insets: { top: 0, left: 0, right: 0, bottom: 0 } };

export const Phone = ({ children }: { children: ReactNode }) => (
  <SafeAreaProvider initialMetrics={METRICS}>{children}</SafeAreaProvider>
);

/** Draws it on the phone of Bogdan, who is signed in without a server. */
export async function showSignedIn(element: ReactElement): Promise<void> {
  await Ionicons.loadFont();
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
  render(element, { wrapper: Phone });
}

/** The topmost button of that name, as soon as there is one that can be pressed. */
export async function press(name: string | RegExp): Promise<void> {
  const buttons = await screen.findAllByRole('button', { name, disabled: false }, { timeout: 10_000 });
  await act(async () => fireEvent.press(buttons.at(-1)!));
}

/** For a `queryAll`. A failed comparison of the element itself would print all of React, for seconds at each look. */
export const waitUntilGone = (findAll: () => unknown[]) => waitFor(() => expect(findAll().length).toBe(0));
