export { NoticeDocumentScreen as default } from '@/screens/session/NoticeDocumentScreen';
