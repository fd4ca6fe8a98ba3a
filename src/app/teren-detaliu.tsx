export { TerenDetaliuScreen as default } from '@/screens/fieldWork/detail/TerenDetaliuScreen';
