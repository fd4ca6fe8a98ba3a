/** Levels, streaks and rewards. */
export const engagementTexts = {
  Debutant: 'Beginner',
  Profesionist: 'Professional',
  Specialist: 'Specialist',
  Expert: 'Expert',
  Senior: 'Senior',
  Veteran: 'Veteran',
  Maestru: 'Master',
  Legenda: 'Legend',
  'Lucrare terminată': 'Task completed',
  'Lucrare urgentă terminată': 'Urgent task completed',
  'Zece lucrări': 'Ten tasks',
  'Termină 10 lucrări': 'Complete 10 tasks',
  'Nv.': 'Lv.',
  'Pe val!': 'On a roll!',
} as const;
