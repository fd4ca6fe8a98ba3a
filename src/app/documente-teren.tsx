export { DocumenteTerenScreen as default } from '@/screens/documents/DocumenteTerenScreen';
