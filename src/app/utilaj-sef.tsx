export { UtilajSefScreen as default } from '@/screens/machines/machine/UtilajSefScreen';
