import '@expo/metro-runtime';
import 'expo';
import './src/startup/entry';
