import { type AutomaticSpeechRecognitionPipeline, softmax, Tensor } from '@huggingface/transformers'
import { findOnsets } from '../audio/onsets'
import type { Engine } from './protocol'

/** Above it nobody speaks. Noises reach 0.83 and more, words at most 0.71. */
const NO_SPEECH_CHANCE = 0.75

interface SpecialTokens {
  decoder_start_token_id: number
  no_timestamps_token_id: number
  /** Such as "<|de|>". */
  lang_to_id: Record<string, number>
}

/** Whisper invents words for any noise, so it is asked first whether somebody speaks. */
export function hearWhisper({
  model,
  processor,
  tokenizer,
}: AutomaticSpeechRecognitionPipeline): Engine {
  // Else the library drops this argument, and encodes the sound a second time.
  model.forward_params.push('encoder_outputs')
  return async (audio) => {
    const { input_features } = await processor(audio.subarray(findOnsets(audio)[0]))
    const { last_hidden_state } = await model.sessions.model.run({
      input_features: input_features.ort_tensor,
    })
    const encoder_outputs = new Tensor(last_hidden_state)
    const language = await detectLanguage(model, encoder_outputs)
    if (!language) return ''
    const options = { inputs: input_features, encoder_outputs, language }
    const tokens = (await model.generate(options)) as Tensor
    return tokenizer.batch_decode(tokens, { skip_special_tokens: true })[0]!
  }
}

/** Left to itself, the model's first token names the language, or says that nobody speaks. */
async function detectLanguage(
  model: AutomaticSpeechRecognitionPipeline['model'],
  encoder_outputs: Tensor,
): Promise<string | null> {
  const special = model.generation_config as unknown as SpecialTokens
  const start = BigInt(special.decoder_start_token_id)
  const decoder_input_ids = new Tensor('int64', [start], [1, 1])
  const { logits, ...cache } = await model({ encoder_outputs, decoder_input_ids })
  const chances = softmax(logits.to('float32').data)
  // On a graphics card nobody else frees them.
  for (const tensor of Object.values<Tensor>(cache)) tensor.dispose()
  // Its name differs between releases, its place doesn't.
  if (chances[special.no_timestamps_token_id - 1]! > NO_SPEECH_CHANCE) return null
  const [likeliest] = Object.entries(special.lang_to_id).reduce((best, next) =>
    chances[next[1]]! > chances[best[1]]! ? next : best,
  )
  return likeliest.slice(2, -2)
}
