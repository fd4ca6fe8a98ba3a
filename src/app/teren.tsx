export { TerenScreen as default } from '@/screens/fieldWork/list/TerenScreen';
