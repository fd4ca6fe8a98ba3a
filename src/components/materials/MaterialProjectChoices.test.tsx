/*
 * Checks that a site present in the state is offered and marked as chosen even though the kind of
 * the state is "empty".
 */
import { render, screen } from '@testing-library/react-native';
import { MaterialProjectChoices } from './MaterialProjectChoices';

test('a form names the site to which it is sent, and leads to all, also when its worker has no other any more', () => {
  const state = {
    kind: 'empty',
    projects: [{ id: 'bloc', name: 'Bloc vechi' }],
    partial: false,
    offline: false,
  } as const;
  // The cast lets the test pass just the fields it sets up.
  render(
    <MaterialProjectChoices onSelect={jest.fn()} onViewProjects={jest.fn()} selectedId="bloc" state={state as never} />,
  );
  screen.getByRole('radio', { name: 'Loc de muncă Bloc vechi', checked: true });
  screen.getByRole('button', { name: 'Vezi locațiile mele' });
});
