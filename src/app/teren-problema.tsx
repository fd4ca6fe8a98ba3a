export { TerenProblemaScreen as default } from '@/screens/fieldWork/problem/TerenProblemaScreen';
