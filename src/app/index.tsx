import { Text, View } from 'react-native';

export default function FirstScreen() {
  return (
    <View>
      <Text>Orvanta</Text>
    </View>
  );
}
