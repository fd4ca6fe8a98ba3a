/*
 * Checks that a long list of choices stays out of the form until it is opened, that it is drawn
 * only in part, and that a search leads to a choice which closes it again.
 */
import '@simulator/testing/phone';
import { fireEvent, screen } from '@testing-library/react-native';
import { useState } from 'react';
import { press, showSignedIn } from '../testing';
import { Choices } from './pieces';

const PEOPLE = Array.from({ length: 250 }, (_, index) => ({ value: `${index}`, text: `Gheorghiță Țăranu ${index}` }));

function Form() {
  const [chosen, choose] = useState<string | null>(null);
  return <Choices chosen={chosen} onChoose={choose} options={PEOPLE} />;
}

test('among hundreds of names a form draws the chosen one alone, and the list behind it only what is seen', async () => {
  await showSignedIn(<Form />);
  expect(screen.queryAllByRole('radio')).toEqual([]);
  await press('Alege din listă');
  // All 250 rows would be drawn here if the list were not virtualised.
  expect(screen.getAllByRole('radio').length).toBeLessThan(50);

  // Lower case without diacritics must still find 'Țăranu', and 249 is the last index, well beyond
  // the first rows drawn.
  fireEvent.changeText(screen.getByLabelText('Caută în listă'), 'taranu 249');
  fireEvent.press(screen.getByRole('radio', { name: 'Gheorghiță Țăranu 249' }));
  expect(screen.queryAllByRole('radio')).toEqual([]);
  screen.getByText('Gheorghiță Țăranu 249');
});
