import { type ReactNode, useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';

const over = createStore<{ children: ReactNode }>(() => ({ children: null }));

/** A tab that is not in front has no size on the phone: a window that it opened there would be empty, and take every touch. */
export function OverTabs({ children }: { children: ReactNode }) {
  useEffect(() => over.setState({ children }), [children]);
  useEffect(() => () => over.setState({ children: null }), []);
  return null;
}

/** The worker's tabs hold the only one. */
export const OverTabsHost = () => useStore(over, ({ children }) => children);
