export { VerificareScreen as default } from '@/screens/fieldWork/review/VerificareScreen';
