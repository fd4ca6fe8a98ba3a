package ro.orvanta.keyderivation

import expo.modules.kotlin.functions.Coroutine
import expo.modules.kotlin.modules.Module
import expo.modules.kotlin.modules.ModuleDefinition
import javax.crypto.SecretKeyFactory
import javax.crypto.spec.PBEKeySpec
import kotlinx.coroutines.Dispatchers
import kotlinx.coroutines.withContext

class KeyDerivationModule : Module() {
  override fun definition() = ModuleDefinition {
    Name("KeyDerivation")

    // Below Android 8 there is no such algorithm, and the call is refused.
    AsyncFunction("pbkdf2Sha256") Coroutine { password: String, salt: ByteArray, iterations: Int, length: Int ->
      // In the queue that all modules share, the others would wait meanwhile.
      withContext(Dispatchers.Default) {
        val parameters = PBEKeySpec(password.toCharArray(), salt, iterations, length * Byte.SIZE_BITS)
        SecretKeyFactory.getInstance("PBKDF2WithHmacSHA256").generateSecret(parameters).encoded
      }
    }
  }
}
