/**
 * Says which subscription plan pays for answers, named by {plan}.
 */
export default {
  'modelBilling.subscription': '답변은 {plan} 요금제를 사용합니다.',
};
