export { CalibrationScreen as default } from '@/screens/calibration/CalibrationScreen';
